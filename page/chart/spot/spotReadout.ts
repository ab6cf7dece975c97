// The card of a spot that was tapped on the chart.
import "./spotReadout.css";
import { html, nothing } from "lit-html";
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { depthPickObjects } from "../../../src/data/charts/chartedObjects.ts";
import type { SeabedNature } from "../../../src/data/charts/seabedNature.ts";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { positionTexts } from "../../../src/positionText.ts";
import type { BoatParams } from "../../../src/settings/boatParams.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import type { ChartMenuEntry } from "../../model/chartMenuEntry.ts";
import type { SpotFeature, SpotStatus } from "../../model/spot/spotStatus.ts";
import { BackStep } from "../../run/backStack.ts";
import type { ChartLook } from "../map/chartHost.ts";
import { featureLines } from "../marks/featureCard.ts";
import { openAnchorMapInfo } from "./anchorMapInfo.ts";
import { chartedWords, editionWords } from "./chartedWords.ts";
import { seabedWords } from "./seabedWords.ts";
import { chartObjectList, spotFeatureRows } from "./spotFeatures.ts";
import { depthWords, NO_WORDS, type SpotFigure, type SpotTime, type SpotWords, verdictWords } from "./spotWords.ts";

/** All that is known of the spot by now. */
export interface ShownSpot {
  readonly at: LatLon;
  /** Null: the depth is still being read. */
  readonly status: SpotStatus | null;
  /** Whether the boat could lie there; "asked" until the answer comes, null where nobody asks. */
  readonly verdict: ProbeAnswer | "asked" | null;
  readonly time: SpotTime;
  /**
   * Read for the texts in the card's head, for the rows in the fold, and for whether a charted
   * depth is maintained.
   */
  readonly features: readonly SpotFeature[];
  /**
   * Null, or a bottom that seabedWords has no words for, gives no line.
   */
  readonly bottom: SeabedNature | null;
}

/**
 * What the card needs from its owner. Apart from closed, these are functions so that each draw
 * reads the values of that moment; the card does not notice a change by itself and shows it with
 * the next draw.
 */
export interface SpotReadoutParts {
  readonly params: () => BoatParams;
  /**
   * Called at the end of hide(), when the card is already hidden and its spot forgotten.
   */
  readonly closed: () => void;
  readonly look: () => Pick<ChartLook, "theme" | "traditional">;
  /** The official chart alone is shown. */
  readonly isAsCharted: () => boolean;
  /** Who tells where the boat is, if the spot is hers. */
  readonly boatFrom: (at: LatLon) => string | null;
  /** Opens the list of charts; null where there is none. */
  readonly openCharts: () => (() => void) | null;
  /** What can be done at the spot. */
  readonly actions: (at: LatLon) => readonly ChartMenuEntry[];
}

/**
 * Tells whether two positions are the same spot. Six decimals of latitude are about 0.1 m, so
 * 54.1234567 and 54.1234571 both become 54.123457 and share one key.
 */
const keyOf = ({ lat, lon }: LatLon): string => `${lat.toFixed(6)},${lon.toFixed(6)}`;

/**
 * Holds one spot at a time and draws everything from it. The owner calls show() again with a new
 * ShownSpot as more becomes known, and hide() forgets it. Whether the card is open is kept nowhere
 * but in root.hidden.
 */
export class SpotReadout {
  private readonly parts: SpotReadoutParts;
  /**
   * The template reads the spot and the parts at the time of drawing. Fields are set in the order
   * they are written, so the view must stay above root, which is taken from it.
   */
  private readonly view = new View(() => this.template(), { rows: "p, li, .qm-figure" });
  readonly root = this.view.root;
  /**
   * Its callback is the same hide() that the close button calls, and hide() in turn resets this
   * step.
   */
  private readonly back = new BackStep(() => this.hide());
  private spot: ShownSpot | null = null;
  /** The spot whose further facts are unfolded. */
  private unfolded = "";

  constructor(parts: SpotReadoutParts) {
    this.parts = parts;
    this.root.className = "qm-card qm-readout";
    this.root.setAttribute("role", "group");
    // The card starts closed, so that the first show() counts as an opening.
    this.root.hidden = true;
  }

  get isOpen(): boolean {
    return !this.root.hidden;
  }

  show(spot: ShownSpot): void {
    // The template reads this field, so it is set before any drawing is asked for.
    this.spot = spot;
    this.back.set(true);
    // A busy chart may keep the next frame waiting: the answer to a tap does not.
    if (this.root.hidden) this.view.drawNow();
    else this.view.draw();
    // Unhidden only after drawNow(), so the card appears with its content and not empty.
    this.root.hidden = false;
  }

  /**
   * Closes the card from the button, the back step or an action. The root is hidden before the
   * back step and the owner are told, so a call to hide() from either of them returns at the guard
   * and closed() runs once for each closing.
   */
  hide(): void {
    if (!this.isOpen) return;
    this.root.hidden = true;
    // The next spot must not begin with what was said of this one.
    this.spot = null;
    // Without a spot the template gives nothing, so this draw empties the card.
    this.view.draw();
    // The same spot tapped again after closing starts folded.
    this.unfolded = "";
    this.back.set(false);
    this.parts.closed();
  }

  /**
   * Picks what the card says from what has arrived so far. A finished verdict wins over the depth
   * alone, except where there is no chart and the answer lies outside the grid. While the verdict
   * is "asked", a depth that has figures shows them without a head; without figures the head says
   * that the depth is being read.
   */
  private words({ status, verdict, time, features }: ShownSpot): SpotWords {
    const depth = status && this.depthWords(status, time, features);
    const isOpen = verdict === "asked" || verdict?.inGrid === false;
    // Where there is no chart, nothing waits to be read for a verdict.
    if (depth && isOpen && status.kind === "no-chart") return depth;
    // An answer with inGrid false also comes here unless the status is "no-chart"; verdictWords
    // then makes it "unsure".
    if (verdict !== null && verdict !== "asked") return verdictWords(verdict, this.parts.params(), time);
    if (verdict === null) return depth ?? { ...NO_WORDS, head: t("readout.readingDepth") };
    // What is known already does not wait for the verdict.
    if (depth && depth.figures.length > 0) return { ...NO_WORDS, figures: depth.figures };
    return { ...NO_WORDS, head: t("readout.readingDepthHere") };
  }

  /**
   * Shares its name with the imported function, which is what the call without "this" reaches. One
   * feature marked notMaintained is enough to mark the charted depth so.
   */
  private depthWords(status: SpotStatus, { previewAt }: SpotTime, features: readonly SpotFeature[]): SpotWords {
    if (status.kind !== "charted") return depthWords(status, previewAt, this.parts.look().traditional);
    const notMaintained = features.some((feature) => feature.notMaintained);
    return chartedWords(status, { previewAt, notMaintained, isAsCharted: this.parts.isAsCharted() });
  }

  private template(): unknown {
    const { spot } = this;
    if (!spot) return nothing;
    const words = this.words(spot);
    const { verdict, head, notes, warnings, figures } = words;
    const { alerts, lines } = featureLines(spot.features);
    const bottom = spot.bottom && seabedWords(spot.bottom);
    const close = t("readout.close");
    const source = this.parts.boatFrom(spot.at);
    // The order is the order on the card: whose position it is, what the words note, then the
    // bottom.
    const facts = [
      ...(source === null ? [] : [t("readout.boatFrom", { source })]),
      ...notes,
      ...(bottom ? [bottom] : []),
    ];
    // The element with role "status" is a live region, so screen readers announce changes of the
    // head, figures and warnings. Buttons and facts stay outside it. Where nothing was judged,
    // "nothing" removes the data-verdict attribute altogether.
    return html`
      <div class="qm-readout-head">
        <div role="status">
          ${head ? html`<p class="qm-readout-verdict" data-verdict=${verdict ?? nothing}>${head}</p>` : nothing}
          ${figures.length > 0 ? html`<div class="qm-readout-figs">${figures.map(figureOf)}</div>` : nothing}
          ${warnings.map((text) => html`<p class="qm-readout-lowconf">${text}</p>`)}
          ${alerts.map((text) => html`<p class="qm-readout-alert">${text}</p>`)}
          ${lines.map((text) => html`<p class="qm-readout-mark">${text}</p>`)}
        </div>
        <button type="button" class="qm-button icon" title=${close} aria-label=${close} @click=${() => this.hide()}>
          ${icon("cross")}
        </button>
      </div>
      <div class="qm-readout-acts">${this.parts.actions(spot.at).map((action) => this.button(action))}</div>
      ${facts.map((text) => html`<p class="qm-readout-chart">${text}</p>`)}
      ${spot.status?.kind === "no-chart" ? this.whereCharts() : nothing}
      ${this.rest(spot, words)} ${spot.verdict === null ? nothing : disclaimer()}
    `;
  }

  /** Unfolded by whoever wants to know more, and for as long as the same spot is shown. */
  private rest({ at, status, features }: ShownSpot, { more, tideLine }: SpotWords): unknown {
    const key = keyOf(at);
    // The browser folds and unfolds the element itself; this records it so that the next draw does
    // not undo it. Drawing another spot may fold the element and fire the event too. The key is
    // then the new spot's, so the old spot's key is left as it is.
    const toggled = ({ currentTarget }: Event) => {
      if (!(currentTarget instanceof HTMLDetailsElement)) return;
      if (currentTarget.open) this.unfolded = key;
      else if (this.unfolded === key) this.unfolded = "";
    };
    const sheet = status?.kind === "charted" ? status.spot : null;
    const foot = html`<p class="qm-readout-foot">${positionTexts(at).join(" ")}</p>`;
    // With nothing to unfold, the position stands alone. No tide line of verdictWords is lost
    // here, since it sets one only together with at least two figures in "more".
    if (more.length === 0 && features.length === 0 && !sheet) return foot;
    return html`<details class="qm-readout-rest" ?open=${this.unfolded === key} @toggle=${toggled}>
      <summary>${restCaption(more.length, features.length)}</summary>
      ${more.length > 0 ? html`<div class="qm-readout-figs">${more.map(figureOf)}</div>` : nothing}
      ${tideLine ? html`<p class="qm-readout-tide">${tideLine}</p>` : nothing}
      ${spotFeatureRows(features, this.parts.look().theme === "night")}
      ${
        sheet
          ? html`<p class="qm-readout-chart">${editionWords(sheet)}</p>
              ${chartObjectList(depthPickObjects(sheet))}`
          : nothing
      }
      ${foot}
    </details>`;
  }

  private whereCharts(): unknown {
    // Null means there is no list to open, so the hint is left out as well as its button.
    const open = this.parts.openCharts();
    if (!open) return nothing;
    const page = t("settings.officialCharts");
    return html`<p class="qm-readout-chart">
      ${t("readout.whereCharts")}<button type="button" class="qm-link" @click=${() => this.leaveFor(open)}>
        ${t("readout.menuCharts", { page })}
      </button>
    </p>`;
  }

  private button({ label, run }: ChartMenuEntry): unknown {
    return html`<button type="button" class="qm-button" @click=${() => this.leaveFor(run)}>${label}</button>`;
  }

  /**
   * The card closes first, so closed() has run and the back step is reset before the action starts
   * and perhaps opens something of its own. The action is called apart from its menu entry and
   * cannot rely on "this".
   */
  private leaveFor(run: () => void): void {
    this.hide();
    run();
  }
}

/**
 * "figures" counts the further figures, "count" the features. No figures and three features give
 * the counted caption; one feature, or only an official sheet, gives the plain one. Two figures
 * without features give the caption for figures alone.
 */
function restCaption(figures: number, count: number): string {
  if (figures === 0) return count > 1 ? t("readout.onChartHereCount", { count }) : t("readout.onChartHere");
  return count > 0 ? t("readout.moreFiguresAndChart", { count }) : t("readout.moreFiguresRow");
}

/**
 * Drawn whenever the verdict is not null, so already while it is "asked".
 */
const disclaimer = () => html`<p class="qm-readout-disclaim">
  ${t("readout.disclaimerShort")}
  <button type="button" class="qm-link" @click=${openAnchorMapInfo}>${t("readout.disclaimerMore")}</button>
</p>`;

/**
 * The last span stays even without a note, so that each figure has the same three children.
 */
const figureOf = ({ label, value, unit, note, isBad }: SpotFigure) => html`<div class="qm-figure">
  <span>${label}</span>
  <strong class=${isBad ? "bad" : ""}>${value}<small>${unit}</small></strong>
  <span>${note ?? ""}</span>
</div>`;
