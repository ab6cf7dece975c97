// The bar under the chart while the anchor is found from the places where the boat lay back on it.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { View } from "../../elements/view.ts";
import "./anchorPanels.css";

/**
 * The value is written as it is into `data-tone` on the status line; no method of the bar branches
 * on it.
 */
export type MarksTone = "ok" | "info" | "bad";

export interface MarksBarCallbacks {
  readonly onMark: () => void;
  readonly onUndo: () => void;
  readonly onUse: () => void;
  readonly onCancel: () => void;
}

export class MarksBar {
  private readonly callbacks: MarksBarCallbacks;
  /**
   * Must stay above `root`, whose initialiser reads it: field initialisers run from top to bottom.
   */
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private count = 0;
  private status = "";
  private tone: MarksTone = "info";
  private usable = false;
  private source: HTMLElement | null = null;

  constructor(callbacks: MarksBarCallbacks) {
    this.callbacks = callbacks;
    this.root.className = "qm-card qm-place-bar";
    this.root.hidden = true;
  }

  /**
   * Only unhides and draws nothing, so the bar appears with whatever the last `set` or `setSource`
   * drew.
   */
  show(): void {
    this.root.hidden = false;
  }

  hide(): void {
    this.root.hidden = true;
  }

  /** `usable`: the marks tell where the anchor lies. */
  set(count: number, status: string, tone: MarksTone, usable: boolean): void {
    // All four values are stored before the one draw, so count, words and button states change
    // together. With a count of 0, Undo is disabled and the count gives way to the words for no
    // points yet. `usable` enables the last button and moves the primary look to it from the mark
    // button.
    this.count = count;
    this.status = status;
    this.tone = tone;
    this.usable = usable;
    this.view.draw();
  }

  /**
   * The element itself goes into the template, not a copy, and it stays through later calls of
   * `set` until it is replaced. Null renders nothing in its place.
   */
  setSource(chip: HTMLElement | null): void {
    this.source = chip;
    this.view.draw();
  }

  private template(): unknown {
    const { callbacks, count, usable } = this;
    const button = (run: () => void, words: string, disabled = false, look = "") =>
      html`<button type="button" class="qm-button ${look}" ?disabled=${disabled} @click=${run}>${words}</button>`;
    return html`
      <p class="qm-hint">${t("anchorTools.marksLead")}</p>
      <p class="qm-place-line" data-tone=${this.tone}>
        <strong>${count === 0 ? t("anchorTools.noPointsYet") : t("anchorTools.points", { n: count })}</strong>
        <span role="status">${this.status}</span>
      </p>
      ${this.source ?? nothing}
      <div class="qm-place-actions qm-marks-actions qm-in-sight">
        ${button(callbacks.onMark, t("anchorTools.mark"), false, usable ? "qm-mark" : "primary qm-mark")}
        ${button(callbacks.onUndo, t("anchorTools.undo"), count === 0)}
        ${button(callbacks.onCancel, t("anchorTools.back"))}
        ${button(callbacks.onUse, t("anchorTools.placeAnchor"), !usable, usable ? "primary" : "")}
      </div>
    `;
  }
}
