// The bar while a mark is moved: a tap on the chart gives it its new spot.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import type { Mark } from "../../../src/route/mark.ts";
import { richText } from "../../elements/richText.ts";
import { View } from "../../elements/view.ts";
import { markName } from "./markRow.ts";
import "./marks.css";

/**
 * Shows which mark is being moved, beside a button that cancels the move. The owner calls show()
 * with the mark, and the bar then draws its name; nothing in here listens for the tap on the
 * chart.
 */
export class MarkMoveBar {
  private readonly view: View;
  readonly root: HTMLElement;
  /**
   * Null until the first show(); the name is then drawn empty.
   */
  private mark: Mark | null = null;

  constructor(cancel: () => void) {
    this.view = new View(() => {
      const name = html`<strong>${this.mark ? markName(this.mark) : ""}</strong>`;
      return html`
        <span role="status">${richText("marks.moveTap", { name })}</span>
        <button type="button" class="qm-button" @click=${cancel}>${t("marks.cancel")}</button>
      `;
    });
    this.root = this.view.root;
    this.root.className = "qm-card qm-mark-move";
  }

  show(mark: Mark): void {
    this.mark = mark;
    // The view follows no store, so a newly given mark has to be drawn by hand.
    this.view.drawNow();
  }
}
