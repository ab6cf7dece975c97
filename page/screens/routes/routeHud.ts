// The row under the readouts while a plan is followed: where the boat is heading, how far, and when she arrives.
import { html, nothing } from "lit-html";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { courseText } from "../../../src/route/legWords.ts";
import type { RouteReadout } from "../../../src/route/routeProgress.ts";
import { fmtRange } from "../../../src/units.ts";
import { View } from "../../elements/view.ts";
import type { FollowReadout } from "../../model/routes/routeFollowing.ts";
import { clockHere } from "../../model/timeHere.ts";
import "./routeHud.css";

/**
 * Shows the progress along a followed plan as one large button that calls press. The owner pushes
 * each readout in through render, which stores it with its time and asks the view for a draw; the
 * template reads both from the fields. Nothing is subscribed to here, so the row changes only when
 * render is called. Stale readouts keep their bearing and distances but lose their times.
 */
const NONE = "—";

export class RouteHud {
  private readonly press: () => void;
  /** It came, or went: the page has to be arranged anew. */
  private readonly resized: () => void;
  /**
   * The template is wrapped in an arrow, because the fields it reads are initialised after this
   * one.
   */
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private info: FollowReadout | null = null;
  /**
   * The time that belongs to the readout. The time left is counted from it and not from the clock
   * at the moment of drawing.
   */
  private now = 0;

  constructor(press: () => void, resized: () => void) {
    this.press = press;
    this.resized = resized;
    this.root.className = "qm-route-hud";
    this.root.hidden = true;
  }

  /** Null hides it. */
  render(info: FollowReadout | null, now: number): void {
    this.info = info;
    this.now = now;
    this.view.draw();
    // Acts only when the row appears or goes. A new readout in a row already visible does not have
    // the page arranged again.
    if (this.root.hidden !== (info === null)) {
      this.root.hidden = info === null;
      this.resized();
    }
  }

  private template(): unknown {
    const { info, now } = this;
    if (!info) return nothing;
    const { label, readout, stale, shallow } = info;
    // At the last stop the cell for the next arrival is left out, and the one for the end of the
    // route remains.
    const { endEtaMs, etaMs, lastStop } = readout;
    const [side, sideWords] = sideOf(readout);
    // Folds both reasons for having no end time into null, so the clock and the time left
    // disappear together. With an end 5400000 ms after now, the cell adds the words for 5400
    // seconds.
    const end = stale || endEtaMs === null ? null : endEtaMs;
    return html`<button
      type="button"
      class=${stale ? "stale" : ""}
      title=${t("plans.hud.next", { label })}
      @click=${this.press}
    >
      <strong class="qm-route-hud-to">${t(stale ? "plans.hud.toStale" : "plans.hud.to", { label })}</strong>
      <span class="qm-route-hud-cells">
        ${cell("bearing", t("plans.hud.bearing"), courseText(readout.bearingT, readout.bearingM))}
        ${cell("distance", t("plans.hud.distance"), fmtRange(readout.distM))}
        ${cell(
          "off",
          t("plans.hud.offTrack"),
          readout.xteM === null ? NONE : fmtRange(Math.abs(readout.xteM)),
          html`<small data-side=${side}>${sideWords}</small>`,
        )}
        ${lastStop ? nothing : cell("eta", t("plans.hud.eta"), stale || etaMs === null ? NONE : clockHere(etaMs))}
        ${cell(
          "end",
          t("plans.hud.end"),
          end === null ? NONE : clockHere(end),
          end === null ? nothing : html`<small>${durationText((end - now) / 1000)}</small>`,
        )}
      </span>
      <span class="qm-route-hud-shallow" ?hidden=${shallow === ""}>${shallow}</span>
    </button>`;
  }
}

/** On which side of the leg the boat is. */
function sideOf({ xteM }: RouteReadout): readonly [side: string, words: string] {
  // Exactly on the line there is no side to name. Otherwise the sign picks the side and the cell
  // shows the size alone: -40 reads as 40 m in the user's unit, to the left.
  if (xteM === null || xteM === 0) return ["", ""];
  return xteM > 0 ? ["right", t("plans.hud.right")] : ["left", t("plans.hud.left")];
}

/**
 * What comes after sits inside the bold value, so the side or the time left belongs to the figure
 * it explains.
 */
const cell = (name: string, label: string, value: string, after: unknown = nothing): unknown =>
  html`<span class="qm-route-hud-cell" data-cell=${name}><span>${label}</span><b>${value}${after}</b></span>`;
