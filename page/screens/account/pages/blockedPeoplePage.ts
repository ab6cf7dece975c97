// The page of the people whom the user blocked.
import { html, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { AccountList } from "../../../../src/accountList.ts";
import { t } from "../../../../src/i18n/index.ts";
import { Listeners } from "../../../../storage/listeners.ts";
import { readLine } from "../../../elements/readLine.ts";
import { runAction, StatusLine } from "../../../elements/statusLine.ts";
import type { AccountStore } from "../../../model/account/accountStore.ts";
import { type BlockedPerson, blocksChanged, readBlocked, unblockPerson } from "../../../model/account/blockedPeople.ts";
import type { MenuPage } from "../../settings/menuPages.ts";

/**
 * Keeps the list of blocked people in an AccountList, which reads through `readBlocked` for the
 * account it was last given. List and status line share one set of listeners, so a change in
 * either redraws the page and its summary.
 */
export class BlockedPeoplePage {
  private readonly listeners = new Listeners<void>();
  private readonly people = new AccountList(readBlocked, () => this.listeners.tell());
  private readonly status = new StatusLine(() => this.listeners.tell());

  constructor(account: AccountStore) {
    // Passes on the user's id, or null when nobody is signed in. It is called once by hand below,
    // so that a user who is already signed in counts without waiting for the account's next
    // change.
    const take = () => this.people.setAccount(account.snapshot.user?.id ?? null);
    account.subscribe(take);
    take();
    // The menu tells how many there are.
    blocksChanged.add(() => void this.people.read());
  }

  get menuPage(): MenuPage {
    return {
      ...{ name: "blocked-people", under: "account", icon: "people", titleKey: "account.profile.blocked" },
      summary: () => this.summary(),
      template: () => this.template(),
      follows: [(changed) => this.listeners.add(changed)],
      opened: () => void this.people.read(),
      left: () => this.status.clear(),
    };
  }

  private summary(): string {
    const { state, rows } = this.people;
    // Until the list is ready the summary stays empty, so that an unread or failed list does not
    // pass for "nobody blocked".
    if (state !== "ready") return "";
    return rows.length === 0 ? t("account.profile.blockedNone") : t("account.profile.blockedCount", { n: rows.length });
  }

  private template(): TemplateResult {
    const { state, rows } = this.people;
    const words = {
      reading: t("account.blocked.reading"),
      failed: t("account.blocked.notRead"),
      none: t("account.blocked.none"),
    };
    return html`
      <ul class="qm-rows">
        ${repeat(
          rows,
          ({ id }) => id,
          (person) => this.row(person),
        )}
      </ul>
      ${readLine(state, rows.length, words, () => this.people.read())} ${this.status.line()}
    `;
  }

  private row(person: BlockedPerson): TemplateResult {
    return html`<li class="qm-row qm-blocked">
      <strong>${person.name || t("social.news.aSailor")}</strong>
      <button type="button" class="qm-button" ?disabled=${this.status.busy} @click=${() => this.unblock(person)}>
        ${t("account.blocked.unblock")}
      </button>
    </li>`;
  }

  private unblock({ id }: BlockedPerson): void {
    // A function of the rows rather than a finished list, so it takes out this one person from
    // whichever rows it is given and leaves the others in order.
    const without = (rows: readonly BlockedPerson[]) => rows.filter((row) => row.id !== id);
    void runAction(this.status, { failed: t("account.failed") }, async () => {
      // The result of `change` is not handed on: the action resolves to undefined. Only a
      // rejection passes through to runAction, which holds the words for a failure.
      await this.people.change(without, () => unblockPerson(id));
      return undefined;
    });
  }
}
