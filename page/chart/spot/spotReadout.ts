// The card of a spot that was tapped on the chart.
import type { SpotFeature } from "../../model/spot/spotStatus.ts";
import "./spotReadout.css";
import { html, nothing } from "lit-html";
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { t } from "../../../src/i18n/index.ts";
import type { BoatParams } from "../../../src/settings/boatParams.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import type { ChartMenuEntry } from "../../model/chartMenuEntry.ts";
import { BackStep } from "../../run/backStack.ts";
import { markingRows } from "./markingRows.ts";
import { depthWords, type SpotFigure, type SpotWords, verdictWords } from "./spotWords.ts";

export interface SpotReadoutParts {
  readonly params: () => BoatParams;
  readonly closed: () => void;
  readonly isNight: () => boolean;
  /** What can be done at the spot. */
  readonly actions: () => readonly ChartMenuEntry[];
}

export class SpotReadout {
  private readonly parts: SpotReadoutParts;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private readonly back = new BackStep(() => this.hide());
  private answer: ProbeAnswer | null = null;
  private isJudged = false;
  private markings: readonly SpotFeature[] = [];

  constructor(parts: SpotReadoutParts) {
    this.parts = parts;
    this.root.className = "qm-card qm-spot";
    this.root.setAttribute("role", "group");
    this.root.hidden = true;
  }

  get isOpen(): boolean {
    return !this.root.hidden;
  }

  /** Null: the depth is being read. `isJudged`: whether the boat could lie there, not the depth alone. */
  show(answer: ProbeAnswer | null, isJudged: boolean): void {
    this.answer = answer;
    this.isJudged = isJudged;
    this.root.hidden = false;
    this.back.set(true);
    this.view.draw();
  }

  /** What is charted there. */
  setMarkings(markings: readonly SpotFeature[]): void {
    this.markings = markings;
    this.view.draw();
  }

  hide(): void {
    if (!this.isOpen) return;
    this.root.hidden = true;
    this.back.set(false);
    this.parts.closed();
  }

  private words(): SpotWords {
    const { answer, isJudged } = this;
    if (answer) return (isJudged ? verdictWords : depthWords)(answer, this.parts.params());
    const head = t(isJudged ? "readout.readingDepthHere" : "readout.readingDepth");
    return { verdict: null, head, notes: [], figures: [] };
  }

  private template(): unknown {
    const { verdict, head, notes, figures } = this.words();
    const close = t("readout.close");
    return html`
      <div class="qm-spot-head">
        <div role="status">
          ${markingRows(this.markings, this.parts.isNight())}
          ${head ? html`<p class="qm-spot-verdict" data-verdict=${verdict ?? nothing}>${head}</p>` : nothing}
          ${notes.map((note) => html`<p class="qm-spot-note">${note}</p>`)}
          <div class="qm-spot-figures">${figures.map(figureOf)}</div>
        </div>
        <button type="button" class="qm-button icon" title=${close} aria-label=${close} @click=${() => this.hide()}>
          ${icon("cross")}
        </button>
      </div>
      ${this.isJudged ? html`<p class="qm-spot-disclaimer">${t("readout.disclaimerShort")}</p>` : nothing}
      <div class="qm-spot-actions">${this.parts.actions().map((action) => this.button(action))}</div>
    `;
  }

  private button({ label, run }: ChartMenuEntry): unknown {
    const press = () => {
      this.hide();
      run();
    };
    return html`<button type="button" class="qm-button" @click=${press}>${label}</button>`;
  }
}

const figureOf = ({ label, value, unit, note, isBad }: SpotFigure) => html`<div class="qm-figure">
  <span>${label}</span>
  <strong class=${isBad ? "bad" : ""}>${value}<small>${unit}</small></strong>
  ${note ? html`<span>${note}</span>` : nothing}
</div>`;
