// The anchor placed on the chart by hand: a place with its circle, both of which can be dragged before they are set.

import { chainReachM, circleRadiusM } from "../../../src/anchoring/rodeReach.ts";
import { bearing, DEG, distanceM, type LatLon, localDestination, wrapLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { clamp, isFiniteNumber, isPositiveNumber } from "../../../src/numbers.ts";
import { fmtLen0 } from "../../../src/units.ts";
import { judgedDistanceM, MAX_ANCHOR_RADIUS_M, radiusMeters } from "../../../src/watch/anchor/anchorCircle.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import type { ChartCircle } from "../../model/anchor/placingPicture.ts";
import { ProposalDepth, type SetModel, type SpotServices } from "../../model/anchor/proposalDepth.ts";
import { MIN_CIRCLE_M, radiusWords } from "../anchorConsole/radiusControl.ts";
import type { MoveBar } from "../anchorPanels/moveBar.ts";
import { LEAST_WORK_PX } from "./anchorFraming.ts";
import type { FlowContext } from "./anchoringState.ts";
import { ChartBarScreen } from "./chartBarScreen.ts";

export interface SetModeState {
  /** Where the proposed place came from, in words. */
  readonly sourceText: string | null;
  readonly candidate: LatLon;
  readonly radius: number;
  /** The radius was given or dragged: what the chart says does not replace it. */
  readonly userRadius: boolean;
  /** The chain that the circle is drawn for. `all`: all that is carried. */
  readonly radiusChain: { readonly m: number; readonly all: boolean } | null;
  readonly model: SetModel;
  /** The question of an anchor far from the boat is on the screen. */
  readonly confirmFar: boolean;
  /** Where on the circle its handle sits, degrees. */
  readonly handleBrg: number;
}

export interface ProposalOptions {
  readonly source?: string;
  readonly measured?: SetModel;
  readonly radius?: number;
}

/** Puts the place on the chart, where it can be adjusted and set. */
export type Propose = (at: LatLon, options: ProposalOptions) => void;

export interface SetDistances {
  readonly boat: LatLon;
  readonly distM: number;
  /** What the drag alarm would judge, were the anchor there. */
  readonly judgedM: number;
}

const ALL_RODE_M = 0.5;

export class AnchorProposal extends ChartBarScreen<MoveBar> {
  readonly name = "set";
  private readonly depth: ProposalDepth;
  state: SetModeState | null = null;

  constructor(flow: FlowContext, bar: MoveBar, services: SpotServices) {
    super(flow, bar);
    this.depth = new ProposalDepth(services, (model) => this.takeModel(model));
  }

  get title(): string {
    return t("anchorConsole.alreadyDown");
  }

  enter(point: LatLon, { source, measured, radius }: ProposalOptions = {}): void {
    const isBare = source === undefined && measured === undefined && radius === undefined;
    if (this.state && isBare) {
      this.moveTo(point, true);
      return;
    }
    this.close();
    const isGiven = isFiniteNumber(radius);
    this.state = {
      sourceText: source ?? null,
      candidate: point,
      radius: isGiven ? Math.max(radius, MIN_CIRCLE_M) : this.fullRodeRadius(),
      userRadius: isGiven,
      radiusChain: isGiven ? null : { m: this.flow.host.params().maxRode, all: true },
      model: measured ?? { state: "loading" },
      confirmFar: false,
      handleBrg: this.handleBearing(point),
    };
    this.flow.overlay.setAnchorMoving(true);
    this.bar.show("set");
    this.bar.setSub(source ?? null);
    this.open();
    if (!measured) this.depth.want(point);
    this.redraw();
    this.flow.showScreenCircle();
  }

  /** The candidate was dragged, or the chart pressed elsewhere. */
  moveTo(candidate: LatLon, isEnd: boolean): void {
    if (!this.state) return;
    this.state = { ...this.state, candidate };
    if (isEnd) {
      this.state = { ...this.state, model: { state: "loading" } };
      this.depth.want(candidate);
    }
    this.redraw();
  }

  /** The circle's handle was dragged there. */
  moveHandle(at: LatLon): void {
    if (!this.state) return;
    const { candidate } = this.state;
    const radius = clamp(distanceM(candidate, at), MIN_CIRCLE_M, MAX_ANCHOR_RADIUS_M);
    const handleBrg = bearing(candidate.lat, candidate.lon, at.lat, at.lon);
    this.state = { ...this.state, radius, handleBrg, userRadius: true, radiusChain: null };
    this.redraw();
  }

  /** The tide settled, or charts about the place have come. */
  requestDepth(): void {
    this.depth.request();
  }

  /** Asks first where the boat lies far from the place. */
  confirm(): void {
    const { state, flow } = this;
    if (!state) return;
    if (!state.confirmFar && this.farReason(this.distances(state.candidate)) !== null) {
      this.state = { ...state, confirmFar: true };
      this.redraw();
      this.flow.showScreenCircle();
      return;
    }
    if (!flow.watch.drop(state.candidate, this.armedRadius(state), flow.source)) {
      flow.host.say(flow.watch.whyRefused ?? t("anchorSetup.watchRefused"));
      flow.audio.reject();
      return;
    }
    this.close();
    flow.dropPoint = null;
    flow.anchorWasSet();
  }

  /** Takes the far question back, else leaves. */
  override leave(): void {
    if (!this.state?.confirmFar) {
      this.close();
      if (this.flow.mode === "chart") this.flow.follow.giveBack();
      return;
    }
    this.state = { ...this.state, confirmFar: false };
    this.redraw();
  }

  circle(): ChartCircle | null {
    return this.state && { centre: this.state.candidate, radius: this.state.radius };
  }

  watchChanged({ anchor }: DragView): void {
    if (anchor) this.close();
  }

  refresh(): void {
    if (this.state) this.redraw();
  }

  protected clear(): void {
    const { overlay } = this.flow;
    this.state = null;
    this.depth.release();
    overlay.setAnchorMoving(false);
    overlay.setAnchorMoveViz(null);
    overlay.hideRadiusHandle();
  }

  // The circle ----------------------------------------------------------------------------------------------------------

  private takeModel(model: SetModel): void {
    if (!this.state) return;
    this.state = { ...this.state, model };
    if (!this.state.userRadius && model.state !== "loading") this.state = { ...this.state, ...this.circleOf(model) };
    this.redraw();
  }

  private circleOf(model: SetModel): Pick<SetModeState, "radius" | "radiusChain"> {
    const params = this.flow.host.params();
    const radius = model.state === "ok" && model.r.sternRadius > 0 ? model.r.sternRadius + params.swingBuffer : null;
    if (model.state === "measured") return { radius: this.fullRodeRadius(), radiusChain: null };
    if (model.state !== "ok" || radius === null) {
      return { radius: this.fullRodeRadius(), radiusChain: { m: params.maxRode, all: true } };
    }
    const m = model.r.rodeDeployed;
    const all = m >= params.maxRode - ALL_RODE_M;
    return { radius: clamp(radius, MIN_CIRCLE_M, MAX_ANCHOR_RADIUS_M), radiusChain: { m, all } };
  }

  /** For a boat that lies back on all her rode. */
  private fullRodeRadius(): number {
    const params = this.flow.host.params();
    return circleRadiusM(chainReachM(params.maxRode, params.rollerHeight), params);
  }

  private armedRadius({ radius }: SetModeState): number {
    return radiusMeters(radius) ?? radius;
  }

  // How far the boat is --------------------------------------------------------------------------------------------------

  private distances(candidate: LatLon): SetDistances | null {
    const { flow } = this;
    const answer = flow.fix();
    if (!answer.ok) return null;
    const { fix } = answer;
    const bow = flow.source.kind === "boat" ? flow.host.boatGps(Date.now()) : answer;
    const judged = bow.ok ? bow.fix : fix;
    return { boat: fix, distM: distanceM(fix, candidate), judgedM: judgedDistanceM(candidate, judged) };
  }

  /** A question, where the anchor would lie further from the boat than it can. */
  private farReason(distances: SetDistances | null): string | null {
    const { flow, state } = this;
    if (!state) return null;
    if (!distances) {
      const isHeld = flow.source.kind === "self" && flow.watch.ownGpsHold !== null;
      return t(isHeld ? "anchorSetup.farOwnHeld" : "anchorSetup.farNoFix");
    }
    const radius = this.armedRadius(state);
    const dist = fmtLen0(distances.distM);
    if (distances.judgedM > radius) return t("anchorSetup.farOutside", { dist, radius: radiusWords(radius) });
    const { maxRode } = flow.host.params();
    if (distances.distM <= this.fullRodeRadius()) return null;
    return t("anchorSetup.farBeyondRode", { dist, rode: fmtLen0(maxRode) });
  }

  private warning(distances: SetDistances | null, radius: number): string | null {
    if (!distances) return null;
    if (distances.judgedM > radius) return t("anchorSetup.warnOutside");
    if (distances.distM <= this.fullRodeRadius()) return null;
    return t("anchorSetup.warnBeyondRode", { rode: fmtLen0(this.flow.host.params().maxRode) });
  }

  // What the chart and the bar show ----------------------------------------------------------------------------------------

  private redraw(): void {
    if (!this.state) return;
    const { candidate, radius } = this.state;
    const distances = this.distances(candidate);
    const far = this.farReason(distances);
    if (far === null && this.state.confirmFar) this.state = { ...this.state, confirmFar: false };
    const boat = distances?.boat ?? null;
    const beyondRode = distances !== null && distances.distM > this.flow.host.params().maxRode;
    this.flow.overlay.setAnchorMoveViz({ candidate, radiusM: radius, origin: null, boat, beyondRode });
    this.drawHandle(this.state);
    this.bar.setProposal({
      distM: distances?.distM ?? null,
      warn: this.warning(distances, this.armedRadius(this.state)),
      confirmFar: this.state.confirmFar ? far : null,
      chain: chainWords(this.state),
    });
  }

  private drawHandle({ candidate, radius, handleBrg }: SetModeState): void {
    const { overlay, camera } = this.flow;
    if (radius / camera.metresPerPx(candidate.lat) < LEAST_WORK_PX) {
      overlay.hideRadiusHandle();
      return;
    }
    const { lat, lon } = localDestination(candidate.lat, candidate.lon, radius, handleBrg);
    const words = radiusWords(radiusMeters(radius) ?? radius);
    overlay.setRadiusHandle({ lat, lon: wrapLon(lon) }, words, Math.sin(handleBrg * DEG) < 0);
  }

  /**
   * On the side away from the boat, whose own mark would lie under it, and so low that its words find room beside the
   * circle on a phone.
   */
  private handleBearing({ lat, lon }: LatLon): number {
    const boat = this.flow.boatPlace();
    const isEast = boat !== null && Math.sin(bearing(lat, lon, boat.lat, boat.lon) * DEG) > 0;
    return isEast ? 210 : 150;
  }
}

function chainWords({ radiusChain }: SetModeState): string | null {
  if (!radiusChain || !isPositiveNumber(radiusChain.m)) return null;
  const len = fmtLen0(radiusChain.m);
  return t(radiusChain.all ? "anchorConsole.chainDrawnRode" : "anchorConsole.chainDrawn", { len });
}
