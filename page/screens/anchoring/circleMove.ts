// Moves this device's alarm circle off the anchor, and back onto it.
import { distanceM, type LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { isSamePlace } from "../../../src/watch/anchor/anchorCircle.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import type { ChartCircle } from "../../model/anchor/placingPicture.ts";
import type { MoveBar } from "../anchorPanels/moveBar.ts";
import { ChartBarScreen } from "./chartBarScreen.ts";

/**
 * Each change replaces the whole object with a copy, and null in the screen's state means that no
 * move is running.
 */
export interface MoveState {
  /** The circle's centre when the move began. */
  readonly origin: LatLon;
  readonly candidate: LatLon;
  /** It goes back onto the anchor, and follows it again. */
  readonly toAnchor: boolean;
}

/** A move that is worth a command. */
const MOVED_M = 0.5;

export class CircleMove extends ChartBarScreen<MoveBar> {
  readonly name = "move";
  state: MoveState | null = null;

  get title(): string {
    return t("anchorConsole.moveCircle");
  }

  /**
   * Starts from the circle's own centre, or from the anchor where there is no separate circle;
   * with neither it does nothing. A candidate given while a move is running only shifts that move
   * and keeps its origin. Without a candidate the move starts anew from where the watch has the
   * circle now.
   */
  enter(candidate?: LatLon): void {
    const { flow } = this;
    const { circle, anchor } = flow.watch.state;
    const centre = circle ?? anchor;
    if (!centre) return;
    if (this.state && candidate) {
      this.moveTo(candidate);
      return;
    }
    // close() runs clear(), which sets the state to null, so it has to come before the new state
    // is stored.
    this.close();
    flow.enterReview(false);
    const origin = { lat: centre.lat, lon: centre.lon };
    this.state = { origin, candidate: candidate ?? origin, toAnchor: false };
    flow.overlay.setAnchorMoving(true, "circle");
    this.bar.show("move", flow.host.inCrew());
    this.open();
    this.redraw();
    flow.showScreenCircle();
  }

  moveTo(candidate: LatLon): void {
    if (!this.state) return;
    this.state = { ...this.state, candidate, toAnchor: false };
    this.redraw();
  }

  /** Back onto the anchor. */
  reset(): void {
    if (!this.state) return;
    this.state = { ...this.state, toAnchor: true };
    this.redraw();
  }

  confirm(): void {
    const { state, flow } = this;
    if (!state) return;
    // A refused command leaves the move open with its candidate, so the user can try again or go
    // back.
    const isSent = state.toAnchor ? flow.watch.resetCircle() : flow.watch.moveCircle(state.candidate);
    if (!isSent) {
      flow.host.say(flow.watch.whyRefused ?? t("anchorSetup.watchRefused"));
      flow.audio.reject();
      return;
    }
    flow.audio.confirm();
    this.close();
  }

  circle(): ChartCircle | null {
    return this.state && { centre: this.state.candidate, radius: this.flow.watch.state.radius };
  }

  watchChanged({ anchor, circle }: DragView): void {
    if (!this.state) return;
    const centre = circle ?? anchor;
    // Distances are measured from origin, so once the watch reports the centre somewhere else the
    // move no longer fits and ends. A new radius alone only needs a redraw.
    if (!anchor || !centre || !isSamePlace(centre, this.state.origin)) this.close();
    else this.redraw();
  }

  refresh(): void {
    this.redraw();
  }

  /** Its bar has no place for a position source: the watch's own stays. */
  override setSource(): void {}

  protected clear(): void {
    const { overlay } = this.flow;
    this.state = null;
    overlay.setAnchorMoving(false);
    overlay.setAnchorMoveViz(null);
  }

  private redraw(): void {
    const { flow, bar } = this;
    const { anchor, circle, radius } = flow.watch.state;
    if (!this.state) return;
    // While it goes back, the candidate is read from the anchor at each redraw, so it keeps up if
    // the anchor shifts meanwhile.
    if (this.state.toAnchor && anchor) {
      this.state = { ...this.state, candidate: { lat: anchor.lat, lon: anchor.lon } };
    }
    const { origin, candidate, toAnchor } = this.state;
    const { maxRode } = flow.host.params();
    const boat = flow.boatPlace();
    const distM = boat && distanceM(boat, candidate);
    const beyondRode = distM !== null && distM > maxRode;
    flow.overlay.setAnchorMoveViz({ candidate, radiusM: radius, origin, boat: null, beyondRode });
    const follows = circle?.followsAnchor ?? true;
    const isMoved = distanceM(candidate, origin) > MOVED_M;
    // Going back can count without a real distance: a circle 0.2 m off the anchor that does not
    // follow it passes by the second condition, though 0.2 is below MOVED_M.
    bar.setInfo(distM, beyondRode, maxRode, isMoved || (toAnchor && !follows));
    const isOnAnchor = toAnchor || (anchor !== null && follows && distanceM(candidate, anchor) <= MOVED_M);
    bar.setReset(anchor !== null && !isOnAnchor);
  }
}
