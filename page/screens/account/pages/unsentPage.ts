// The menu's page of what this device has not sent yet, where a refused write can be sent again or given up.
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../../src/i18n/index.ts";
import { Listeners } from "../../../../storage/listeners.ts";
import { confirmDialog } from "../../../elements/dialogs.ts";
import { shownPhoto } from "../../../elements/photos/shownPhoto.ts";
import { runAction, StatusLine } from "../../../elements/statusLine.ts";
import type { UnsentWrite, UnsentWrites } from "../../../model/social/unsentWrites.ts";
import type { MenuPage } from "../../settings/menuPages.ts";
import "./account.css";

export const UNSENT_PAGE = "unsent";

/**
 * Turns the unsent writes into a page of the menu. It keeps no copy of them: each getter and each
 * draw reads `writes.all` again, so the rows, the badge and the summary agree.
 */
export class UnsentPage {
  private readonly writes: Pick<UnsentWrites, "all" | "onChange">;
  /**
   * Joins two sources of change, the writes and the status line, so that whoever follows the menu
   * page needs one subscription.
   */
  private readonly listeners = new Listeners<void>();
  private readonly status = new StatusLine(() => this.listeners.tell());

  constructor(writes: Pick<UnsentWrites, "all" | "onChange">) {
    this.writes = writes;
    writes.onChange(() => this.listeners.tell());
  }

  get menuPage(): MenuPage {
    return {
      ...{ name: UNSENT_PAGE, isOwn: true, icon: "send", titleKey: "places.notSentYet" },
      // Any unsent write makes the page needed, also one that is merely waiting. The badge is
      // stricter and counts refused ones.
      isNeeded: () => this.writes.all.length > 0,
      // With three writes of which one is refused this gives "1". With none refused it is null
      // rather than "0", even while others wait.
      badge: () => {
        const refused = this.writes.all.filter(({ isRefused }) => isRefused).length;
        return refused > 0 ? String(refused) : null;
      },
      // The Set drops repeated kinds: two new lists and a review read "New list · Your review".
      // With no writes the join gives an empty string, which falls through to the words for none.
      summary: () => [...new Set(this.writes.all.map(({ what }) => what))].join(" · ") || t("account.unsent.none"),
      template: () => this.template(),
      follows: [(changed) => this.listeners.add(changed)],
      // Clears the status, so that the words of an earlier failure do not greet the next visit.
      left: () => this.status.clear(),
    };
  }

  private template(): TemplateResult {
    const { all } = this.writes;
    return html`
      <ul class="qm-rows">
        ${repeat(
          all,
          ({ id }) => id,
          (write) => this.row(write),
        )}
      </ul>
      <div>
        ${this.status.line()}
        <p class="qm-hint">${t(all.length > 0 ? "account.unsent.lead" : "account.unsent.none")}</p>
      </div>
    `;
  }

  /**
   * Sending again is offered for a refused write only, while giving up is offered for both kinds.
   * Both buttons are disabled while an action runs, and since the status line is shared, that
   * holds for all rows at once.
   */
  private row(write: UnsentWrite): TemplateResult {
    const { what, said, photo, isRefused, why } = write;
    const { busy } = this.status;
    return html`<li class="qm-row qm-unsent">
      ${photo === undefined ? nothing : html`<img alt="" draggable="false" ${shownPhoto(photo, "t")} />`}
      <div>
        <strong>${what}</strong>
        ${said ? html`<span>${said}</span>` : nothing}
        <span class="qm-hint">${why}</span>
      </div>
      <div class="qm-actions">
        ${
          isRefused
            ? html`<button type="button" class="qm-button" ?disabled=${busy} @click=${() => this.sendAgain(write)}>
                ${t("places.sendAgain")}
              </button>`
            : nothing
        }
        <button type="button" class="qm-button" ?disabled=${busy} @click=${() => this.drop(write)}>
          ${t("account.unsent.drop")}
        </button>
      </div>
    </li>`;
  }

  /**
   * The action ends with undefined instead of an outcome, so it claims no success here. What
   * became of the write shows in its row, through the change listener.
   */
  private sendAgain(write: UnsentWrite): void {
    void runAction(this.status, { failed: t("account.failed") }, async () => {
      await write.sendAgain();
      return undefined;
    });
  }

  /**
   * `drop` is taken off the write and called on its own, so it must work without `this`.
   */
  private async drop({ what, drop }: UnsentWrite): Promise<void> {
    const question = { title: what, lead: t("account.unsent.dropLead") };
    if (!(await confirmDialog({ ...question, yes: t("account.unsent.drop"), danger: true }))) return;
    // The write can change while the question is open. `drop` answers whether it could still be
    // given up, and false becomes an outcome that is not ok, for which the "late" words are given.
    await runAction(this.status, { failed: t("account.unsent.late") }, async () => ({ ok: await drop() }));
  }
}
