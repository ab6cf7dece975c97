// Tells once what is new in this build, and keeps the list of it in the menu.
import { html, nothing, type TemplateResult } from "lit-html";
import { lang, t } from "../../src/i18n/index.ts";
import { Listeners } from "../../storage/listeners.ts";
import { type Dialog, openDialog } from "../elements/dialogs.ts";
import { languageName } from "../elements/languageName.ts";
import { type DeviceTexts, deviceTexts } from "../platform/deviceTexts.ts";
import type { MenuPage } from "../screens/settings/menuPages.ts";
import { CHANGES, type Change } from "./changes.ts";
import "./news.css";

const KEY = "quillomarn:changes-read";
/** The dialog tells what was read before only to show where that begins. */
const DIALOG_OLDER = 2;

export class WhatsNew {
  private readonly texts: Pick<DeviceTexts, "getItem" | "setItem">;
  private readonly changes: readonly Change[];
  private readonly listeners = new Listeners<void>();

  constructor(texts: WhatsNew["texts"] = deviceTexts, changes = CHANGES) {
    this.texts = texts;
    this.changes = changes;
  }

  /** How many changes nobody has read of on this device. */
  get unread(): number {
    const read = this.texts.getItem(KEY);
    return Math.max(
      0,
      this.changes.findIndex(({ id }) => id === read),
    );
  }

  setRead(): void {
    this.texts.setItem(KEY, this.changes[0]?.id ?? "");
    this.listeners.tell();
  }

  /** Asks to be read once; closed in another way it comes again at the next start. */
  openIfNew(): void {
    // To somebody who has just come, nothing is.
    if (this.texts.getItem(KEY) === null) this.setRead();
    if (this.unread === 0) return;
    const shown = this.changes.slice(0, this.unread + DIALOG_OLDER);
    const gotIt = () => {
      this.setRead();
      dialog.close();
    };
    const dialog: Dialog = openDialog({
      title: () => t("chrome.whatsNew.title"),
      content: () => html`${this.list(shown)}
        <div class="qm-actions">
          <button type="button" class="qm-button primary" @click=${gotIt}>${t("chrome.whatsNew.gotIt")}</button>
        </div>`,
    });
  }

  get menuPage(): MenuPage {
    return {
      ...{ name: "whats-new", icon: "star", titleKey: "chrome.whatsNew.title" },
      summary: () => (this.unread > 0 ? t("chrome.whatsNew.new") : ""),
      template: () =>
        html`<p class="qm-hint">${t("chrome.whatsNew.latest", { n: this.changes.length })}</p>${this.list(this.changes)}`,
      follows: [(changed) => this.listeners.add(changed)],
      left: () => this.setRead(),
    };
  }

  private list(changes: readonly Change[]): TemplateResult {
    const { unread } = this;
    const row = ({ words }: Change, i: number) => html`
      ${i === unread && i > 0 ? html`<li class="qm-change-divider">${t("chrome.whatsNew.lastReviewed")}</li>` : nothing}
      <li class="qm-change">
        <span lang="en">${words}</span>
        ${i < unread ? html`<b class="qm-change-new">${t("chrome.whatsNew.new")}</b>` : nothing}
      </li>
    `;
    // Whoever does not read English sees that it is.
    const isOther = lang() !== "en" && lang() !== "xx";
    return html`${isOther ? html`<p class="qm-hint">${languageName("en", lang())}</p>` : nothing}
      <ul class="qm-rows">${changes.map(row)}</ul>`;
  }
}

export const whatsNew = new WhatsNew();
