// The card of a curve over the coming hours, along which the user draws a finger to look ahead.
import { html, nothing } from "lit-html";
import { clockFromNow, offsetText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { onUnits } from "../../../src/units.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import {
  levelAt,
  rangeOf,
  type TimelineCurve,
  type TimelineData,
  type TimeRange,
} from "../../model/tide/timelineData.ts";
import { clockHere, timeHere } from "../../model/timeHere.ts";
import { TIDE_FLAVOR, type TimelineFlavor } from "./timelineFlavor.ts";
import { drawTimeline, type PlotSize } from "./timelinePlot.ts";
import { TimeScrub } from "./timeScrub.ts";
import "./timeline.css";

/**
 * The card asks and its owner decides. A time picked by finger, key or button goes out through
 * onPick, and the card shows it only when it comes back by setPick(); onMaximize and
 * setMaximized() pair up in the same way.
 */
export interface TimelineCallbacks {
  /** The user does anything on the card. */
  readonly onActivity?: () => void;
  /** Null: now. */
  readonly onPick: (at: number | null) => void;
  readonly onScrub: (on: boolean) => void;
  /** Ms since 1970. */
  readonly now: () => number;
  readonly onClose: () => void;
  /** Given what the button asks for. */
  readonly onMaximize: (on: boolean) => void;
}

const MINUTE_MS = 60_000;
const MONTH_DAYS = 30;
/** From this age on it is told in months. */
const MONTHS_FROM_DAYS = 60;

/**
 * One message for each kind of data that is not a curve. A new kind needs its line here, or the
 * lookup in template() no longer compiles.
 */
const MESSAGES = {
  loading: "cards.tide.loading",
  envelope: "cards.tide.envelope",
  none: "cards.tide.none",
  failed: "cards.tide.failed",
} as const;

/**
 * Draws in two views: the card with its words and buttons, and inside it the curve. Setters store
 * a value and redraw what depends on it; the clock is read while drawing, so the owner has to call
 * refresh() for "now" to move on.
 */
export class TideTimeline {
  private readonly callbacks: TimelineCallbacks;
  private readonly flavor: TimelineFlavor;
  private readonly view: View;
  /**
   * A view of its own, so that a new size or stay redraws the curve without the rest of the card.
   * Its root is placed inside the slider and is also the element that is measured.
   */
  private readonly plot = new View(() => this.drawing());
  readonly root: HTMLElement;
  private readonly scrub: TimeScrub;
  private data: TimelineData = { kind: "loading" };
  private place = "";
  /**
   * The time looked ahead to, in ms since 1970; null follows the clock.
   */
  private pick: number | null = null;
  private stayH: number | null = null;
  isMaximized = false;
  /**
   * Zero until the observer below has measured the plot for the first time.
   */
  private size: PlotSize = { widthPx: 0, heightPx: 0 };

  constructor(callbacks: TimelineCallbacks, flavor: TimelineFlavor = TIDE_FLAVOR) {
    this.callbacks = callbacks;
    this.flavor = flavor;
    const { now, onPick, onScrub, onActivity = () => {} } = callbacks;
    // Handed over as functions, so that the scrub reads the range and pick of the moment and not
    // those at construction, when the data is still loading.
    const [range, chosen] = [() => this.range, () => this.pick];
    this.scrub = new TimeScrub({ now, onPick, onScrub, onActivity, range, chosen });
    this.view = new View(() => this.template(), { root: document.createElement("section"), follows: [onUnits] });
    this.root = this.view.root;
    this.root.className = "qm-card qm-tl";
    this.plot.root.className = "qm-tl-drawing";
    new ResizeObserver(([entry]) => {
      const { width = 0, height = 0 } = entry?.contentRect ?? {};
      const size = { widthPx: Math.round(width), heightPx: Math.round(height) };
      // The drawing lies inside the observed element, so redrawing for an unchanged size could set
      // the observer off again. Rounding first also drops changes of less than a pixel.
      if (size.widthPx === this.size.widthPx && size.heightPx === this.size.heightPx) return;
      this.size = size;
      this.plot.draw();
    }).observe(this.plot.root);
  }

  get range(): TimeRange | null {
    return rangeOf(this.data);
  }

  setPlace(name: string): void {
    if (name === this.place) return;
    this.place = name;
    this.refresh();
  }

  setData(data: TimelineData): void {
    // Compared by identity: new values must come in a new object, as a changed old one is not
    // noticed.
    if (data === this.data) return;
    this.data = data;
    this.refresh();
  }

  setMaximized(on: boolean): void {
    this.isMaximized = on;
    this.root.classList.toggle("maximized", on);
    this.refresh();
  }

  /** Null: now. */
  setPick(at: number | null): void {
    // Does not call onPick, so an owner that answers onPick with setPick() does not go round in a
    // circle.
    if (at === this.pick) return;
    this.pick = at;
    this.refresh();
  }

  /** Hours from the time shown on; null: nobody stays. */
  setStay(hours: number | null): void {
    if (hours === this.stayH) return;
    this.stayH = hours;
    // Only the curve shows the stay, so the card around it is left alone.
    this.plot.draw();
  }

  /** Time has gone on. */
  refresh(): void {
    this.view.draw();
    this.plot.draw();
  }

  private template(): unknown {
    const { callbacks, data, flavor, isMaximized, pick, place, scrub } = this;
    const isPreview = pick !== null;
    const label = place === "" ? t("cards.tide.timeline") : t("cards.tide.timelineOf", { place });
    // The root is made once, outside what this template renders, so its label and class are set by
    // hand at each drawing.
    this.root.setAttribute("aria-label", label);
    this.root.classList.toggle("previewing", isPreview);
    const resize = t(isMaximized ? "cards.tide.restore" : "cards.tide.maximize");
    return html`
      <header class="qm-tl-head">
        <div class="qm-tl-cap">
          <p>${flavor.caption(isPreview)}</p>
          <p class="qm-tl-place" title=${place} ?hidden=${place === ""}>
            ${icon("pin")}<span class="qm-tl-place-name">${place}</span>
          </p>
        </div>
        <div class="qm-tl-buttons">
          <button
            type="button"
            class="qm-button"
            aria-label=${t("cards.tide.backToNow")}
            ?hidden=${!isPreview}
            @click=${() => scrub.pick(null)}
          >${t("cards.tide.now")}</button>
          <button
            type="button"
            class="qm-button icon"
            title=${resize}
            aria-label=${resize}
            aria-pressed=${isMaximized}
            ?hidden=${data.kind !== "curve"}
            @click=${() => callbacks.onMaximize(!isMaximized)}
          >${icon(isMaximized ? "shrink" : "grow")}</button>
          <button
            type="button"
            class="qm-button icon"
            title=${t("cards.tide.closeTitle")}
            aria-label=${t("cards.tide.close")}
            ?hidden=${isMaximized}
            @click=${callbacks.onClose}
          >${icon("cross")}</button>
        </div>
        ${this.reading()}
      </header>
      ${this.slider()}
      ${data.kind === "curve" ? foot(data) : html`<p class="qm-tl-msg" role="status">${t(MESSAGES[data.kind])}</p>`}
    `;
  }

  private reading(): unknown {
    const { callbacks, data, flavor, pick } = this;
    if (data.kind !== "curve") return html`<p class="qm-tl-when">—</p>`;
    const now = callbacks.now();
    const at = pick ?? now;
    const time = pick === null ? clockHere(now) : clockFromNow(timeHere(pick), timeHere(now));
    // Minutes from now, negative for the past: a pick 5,400,000 ms ahead gives 90.
    const offset = pick === null ? "" : offsetText((pick - now) / MINUTE_MS);
    return html`<p class="qm-tl-when">
      ${levelAt(data, at) === null ? time : `${time} · ${flavor.reading(data, at)}`}
      <span class="qm-tl-offset">${offset}</span>
    </p>`;
  }

  private slider(): unknown {
    const { callbacks, data, flavor, pick, range, scrub } = this;
    const now = callbacks.now();
    const at = pick ?? now;
    const time = pick === null ? t("cards.tide.now") : clockFromNow(timeHere(pick), timeHere(now));
    // Where the curve has no level for this time, the time alone is spoken.
    const hasLevel = data.kind === "curve" && levelAt(data, at) !== null;
    // Without a range the slider leaves the tab order and has no values. The end of a drag is
    // heard in three ways, and lifting a captured pointer fires both pointerup and
    // lostpointercapture, so `scrub.end` has to bear being called twice.
    return html`<div
      class="qm-tl-plot"
      role="slider"
      tabindex=${range ? 0 : -1}
      aria-label=${t("cards.tide.previewSlider")}
      aria-valuemin=${range?.from ?? nothing}
      aria-valuemax=${range?.to ?? nothing}
      aria-valuenow=${range ? at : nothing}
      aria-valuetext=${hasLevel ? flavor.spoken(time, flavor.reading(data, at)) : time}
      ?hidden=${data.kind !== "curve"}
      @pointerdown=${scrub.press}
      @pointermove=${scrub.move}
      @pointerup=${scrub.end}
      @pointercancel=${scrub.end}
      @lostpointercapture=${scrub.end}
      @keydown=${scrub.key}
    >${this.plot.root}</div>`;
  }

  private drawing(): unknown {
    const { callbacks, data, flavor, pick, size, stayH } = this;
    // Other kinds of data have no curve to draw; the slider around the plot is hidden then as
    // well.
    if (data.kind !== "curve") return nothing;
    const { widthPx, heightPx } = size;
    const drawn = drawTimeline({ curve: data, size, flavor, now: callbacks.now(), pick, stayH });
    return html`<svg width=${widthPx} height=${heightPx} aria-hidden="true">${drawn}</svg>`;
  }
}

function foot({ source, staleDays, staleLimitDays }: TimelineCurve): unknown {
  // An age exactly at the limit still counts as fresh; the warning needs more than that.
  const stale = staleDays > staleLimitDays ? staleWords(staleDays) : null;
  return html`<footer class="qm-tl-foot">
    <span class="qm-tl-src">${source()}</span>
    ${stale ? html`<span class="qm-tl-stale">${stale}</span>` : nothing}
    <span class="qm-tl-hint" data-goes="card">${t("cards.tide.dragHint")}</span>
  </footer>`;
}

export function staleWords(days: number): string {
  // The age is compared before it is rounded: 59.6 days reads as 60 days, while 60 days reads as
  // 60 / 30 = 2 months and 75 days, at 2.5, as 3 months.
  return days >= MONTHS_FROM_DAYS
    ? t("cards.tide.staleMonths", { n: Math.round(days / MONTH_DAYS) })
    : t("cards.tide.staleDays", { n: Math.round(days) });
}
