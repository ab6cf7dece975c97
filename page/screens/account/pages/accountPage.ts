// The menu's page of the account: signing out and deleting it, and the sign-in form while nobody is signed in.

import { html, nothing, type TemplateResult } from "lit-html";
import { accountRowWords } from "../../../../src/account/accountRow.ts";
import { type SignOutFacts, signOutWarning } from "../../../../src/account/signOutWarning.ts";
import { t } from "../../../../src/i18n/index.ts";
import type { CrewView } from "../../../../src/watch/crew/crewView.ts";
import { Listeners } from "../../../../storage/listeners.ts";
import { confirmDialog } from "../../../elements/dialogs.ts";
import { personRow } from "../../../elements/photos/personRow.ts";
import { runAction, StatusLine } from "../../../elements/statusLine.ts";
import type { Follow } from "../../../elements/view.ts";
import type { AccountStore } from "../../../model/account/accountStore.ts";
import { profileCards } from "../../../model/account/profileCards.ts";
import type { ProfileEdits } from "../../../model/account/profileEdits.ts";
import { photoStore } from "../../../model/photos/photoStore.ts";
import type { UnsentWrite } from "../../../model/social/unsentWrites.ts";
import type { MenuPage } from "../../settings/menuPages.ts";
import { SignInForm } from "../signIn/signInForm.ts";
import "./account.css";

/**
 * What the page must know comes through functions, so a draw or a sign-out asks anew and sees the
 * state of that moment rather than that of construction.
 */
export interface AccountPageOptions {
  readonly account: AccountStore;
  readonly edits: ProfileEdits;
  readonly isAtAnchor: () => boolean;
  readonly watchAfterSignOut: () => SignOutFacts["watch"];
  /** What this device's crew loses with it. */
  readonly crewLines: () => readonly string[];
  readonly unsentMessages: () => number;
  readonly unsentWrites: () => readonly UnsentWrite[];
  /** Shows which. */
  readonly openUnsent: () => void;
  /** How the crew's link over the internet stands with the account. */
  readonly relay: () => Pick<CrewView, "problem" | "sessionRefused">;
  /**
   * Goes into the page's `follows` as it is, so that whatever is drawn from `relay()` is drawn
   * again when the link changes.
   */
  readonly followRelay: Follow;
  /** Closes the menu. */
  readonly leave: () => void;
}

/**
 * Describes the page to the menu and draws one of two views, depending on whether the store's
 * snapshot has a user. It keeps no copy of the account: user, profile, problems and photos are
 * read at each draw, and `follows` lists the sources whose changes call for a new one. Its own
 * state is the form and the status line, which `left` resets.
 */
export class AccountPage {
  private readonly options: AccountPageOptions;
  private readonly status = new StatusLine(() => this.changed.tell());
  private readonly changed = new Listeners<void>();
  /** What was typed stays while the page is open. */
  private form: SignInForm | null = null;

  constructor(options: AccountPageOptions) {
    this.options = options;
  }

  get menuPage(): MenuPage {
    return {
      ...{ name: "account", icon: "person", titleKey: "account.title" },
      // Only the menu's summary mentions a refused session; inside the page the name is asked for
      // without it, and a relay problem has its own line.
      summary: () => this.name(this.options.relay().sessionRefused !== null),
      template: (pagesUnder) => this.template(pagesUnder),
      follows: [
        (changed) => this.options.account.subscribe(changed),
        (changed) => this.options.edits.onChange(changed),
        (changed) => profileCards.onChange(changed),
        (changed) => photoStore.onChange(changed),
        this.options.followRelay,
        (changed) => this.changed.add(changed),
      ],
      // Another device may have changed it.
      opened: () => void this.options.account.refreshProfile(),
      left: () => this.left(),
    };
  }

  /**
   * Closes the form before dropping the reference to it, so a later visit without a user starts
   * with a new form and no old message.
   */
  private left(): void {
    this.form?.close();
    this.form = null;
    this.status.clear();
  }

  private name(isRefused = false): string {
    const { user, profile } = this.options.account.snapshot;
    return accountRowWords({ user, displayName: profile?.display_name, isRefused });
  }

  /**
   * The first photo of the merged list is the face; a card that is not there counts as no photos,
   * and an empty list gives null.
   */
  private face(me: string): string | null {
    return photoStore.merged({ kind: "person" }, profileCards.card(me)?.photos ?? [])[0] ?? null;
  }

  private template(pagesUnder: unknown): TemplateResult {
    const { account, edits } = this.options;
    const { user, sessionLost } = account.snapshot;
    // Without a user the method ends here, so neither `pagesUnder` nor the account buttons are
    // drawn. `??=` puts the same form into each redraw; a new one would lose what was typed.
    if (!user) {
      this.form ??= new SignInForm(account);
      return html`${sessionLost ? html`<p class="qm-hint">${t("account.sessionLost")}</p>` : nothing}${this.form.root}`;
    }
    const { busy } = this.status;
    const { problem } = this.options.relay();
    return html`
      ${personRow({ name: this.name(), photo: this.face(user.id), sub: t("account.signedIn") })}
      ${edits.problem === null ? nothing : html`<p class="qm-status" role="status" data-error>${edits.problem}</p>`}
      ${problem === null ? nothing : html`<p class="qm-hint">${t("account.relayProblem", { problem })}</p>`}
      ${pagesUnder}
      <div class="qm-actions">
        <button type="button" class="qm-button" ?disabled=${busy} @click=${() => this.signOut()}>
          ${t("account.signOut")}
        </button>
        <button type="button" class="qm-button danger" ?disabled=${busy} @click=${() => this.delete()}>
          ${t("account.delete")}
        </button>
      </div>
      ${this.status.line()}
    `;
  }

  /**
   * Asks first only when signOutWarning returns words; with null it signs out at once. The menu
   * closes only after a success, so a failure leaves the page open with its message.
   */
  private async signOut(): Promise<void> {
    const { account, crewLines, watchAfterSignOut, unsentMessages, unsentWrites, openUnsent, leave } = this.options;
    const writes = unsentWrites();
    // The writes are split by `takesBack`: with two plain ones and one that takes back,
    // `unsentWrites` is 2 and `isStillSeen` is true.
    const warning = signOutWarning({
      ...{ crewLines: crewLines(), watch: watchAfterSignOut() },
      ...{ unsentMessages: unsentMessages(), unsentWrites: writes.filter(({ takesBack }) => !takesBack).length },
      isStillSeen: writes.some(({ takesBack }) => takesBack),
    });
    const question = { title: t("account.signOut"), yes: t("account.signOutAnyway"), no: t("account.cancel") };
    const body = () => html`<p class="qm-sign-out">${warning}</p>`;
    // Looks at all writes, so the list can be opened even when only ones that take back are
    // waiting. Without any the value is false, and spreading false adds no key.
    const also = writes.length > 0 && { also: { label: t("account.unsent.show"), run: openUnsent } };
    if (warning !== null && !(await confirmDialog({ ...question, body, ...also }))) return;
    const isOut = await runAction(this.status, { failed: t("account.signOutFailed") }, () => account.signOut());
    if (isOut) leave();
  }

  private async delete(): Promise<void> {
    const { account, isAtAnchor, leave } = this.options;
    // Comes before the question: at anchor the user gets the reason on the status line, no dialog
    // opens and nothing is deleted.
    if (isAtAnchor()) {
      this.status.fail(t("account.deleteWatchArmed"));
      return;
    }
    const words = t("account.delete");
    const question = { title: words, lead: t("account.deleteWarning"), yes: words, no: t("account.cancel") };
    if (!(await confirmDialog({ ...question, danger: true }))) return;
    const isGone = await runAction(this.status, { failed: t("account.deleteFailed") }, () => account.deleteAccount());
    if (isGone) leave();
  }
}
