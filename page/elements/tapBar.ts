// The bar while something is moved: a tap on the chart gives it its new spot.
import { html } from "lit-html";
import { t } from "../../src/i18n/index.ts";
import { View } from "./view.ts";

export class TapBar {
  private readonly view: View;
  readonly root: HTMLElement;
  private words: unknown = "";

  constructor(cancel: () => void) {
    this.view = new View(
      () => html`
        <span role="status">${this.words}</span>
        <button type="button" class="qm-button" @click=${cancel}>${t("chrome.cancel")}</button>
      `,
    );
    this.root = this.view.root;
    this.root.className = "qm-card qm-move-bar";
  }

  /** `words` ask for the tap. */
  show(words: unknown): void {
    this.words = words;
    this.view.drawNow();
  }
}
