// The form to sign in or to create an account, on the gate before the application and on the account's page.
import { html, nothing } from "lit-html";
import { suggestEmail } from "../../../../src/account/emailTypos.ts";
import { parseInviteKey } from "../../../../src/account/inviteKey.ts";
import { t } from "../../../../src/i18n/index.ts";
import { backendClient } from "../../../backend/backendClient.ts";
import { siteRoot } from "../../../backend/buildSettings.ts";
import { outsideLink, richText } from "../../../elements/richText.ts";
import { segments } from "../../../elements/segments.ts";
import { runAction, type StatusAction, StatusLine } from "../../../elements/statusLine.ts";
import { View } from "../../../elements/view.ts";
import { type AccountStore, accountStore, type CreateOutcome } from "../../../model/account/accountStore.ts";
import type { Outcome } from "../../../model/outcome.ts";
import { checkEmailPane, linksOpenHere, sendPasswordReset, sendSignInLink, takeSignInLink } from "./signInMail.ts";
import "./signIn.css";

const PASSWORD_MIN = 8;
/**
 * Exactly 32 lower-case hexadecimal digits: 31 digits, or one upper-case letter, do not match. It
 * is tested on what parseInviteKey returns, not on the raw text.
 */
const INVITE_KEY = /^[0-9a-f]{32}$/;

type Mode = "in" | "up";
type Field = "email" | "password" | "inviteKey" | "terms";

/**
 * Holds the mode, the marks and the pending address as fields, while the typed values live only in
 * the inputs and are read by name when needed. Most changes reach the screen through the status
 * line, whose callback draws the view.
 */
export class SignInForm {
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private readonly account: AccountStore;
  private readonly status = new StatusLine(() => this.view.draw());
  private mode: Mode = "in";
  /** The address that was probably meant. */
  private suggestion: string | null = null;
  /**
   * Null while the key is being typed or could not be judged. Only an answer from the backend sets
   * a mark.
   */
  private keyMark: "accepted" | "refused" | null = null;
  /** Waits for the link in the mail to this address. */
  private pending: string | null = null;

  constructor(account: AccountStore = accountStore) {
    this.account = account;
    this.root.className = "qm-sign-in";
    // Taking the link also removes it from the address, so a form built later gets null and does
    // not try it a second time.
    const link = takeSignInLink();
    if (link !== null) void this.run(t("account.login.signingIn"), () => account.signInWithLink(link));
  }

  close(): void {
    this.view.close();
  }

  /** The form stays behind the pane, with all that was typed: the address may have to be changed. */
  private template(): unknown {
    // The status line is drawn in one place at a time: in the pane while an address is pending,
    // otherwise in the form.
    const { pending } = this;
    const pane =
      pending === null
        ? nothing
        : checkEmailPane(pending, this.status, {
            change: () => this.leavePending("up"),
            signIn: () => this.leavePending("in"),
          });
    // The form is hidden and not left out, because its inputs hold the only copy of what was
    // typed.
    return html`${pane}<div class="qm-sign-in-form" ?hidden=${pending !== null}>${this.form()}</div>`;
  }

  /**
   * None of the inputs has its value bound, so a redraw leaves the typed text alone. Changing the
   * mode swaps words, hints and hidden rows around the same inputs, and the address and password
   * carry over.
   */
  private form(): unknown {
    const { mode, status } = this;
    const isUp = mode === "up";
    const modes = [
      { value: "in", words: t("account.signIn") },
      { value: "up", words: t("account.login.create") },
    ] as const;
    // `novalidate` turns off the browser's own checks, so everything a submit needs has to be
    // checked in submit and signUp. The address is looked at on `change`, once it is finished, but
    // the key on every `input`.
    return html`
      ${segments<Mode>(t("account.login.lead"), modes, mode, (chosen) => this.setMode(chosen))}
      <form novalidate @submit=${(event: Event) => this.submit(event)}>
        <label class="qm-field">
          ${t("account.login.email")}
          <input class="qm-input" name="email" type="email" autocomplete="username" autocapitalize="none"
            spellcheck="false" placeholder=${t("account.emailExample")} @change=${() => this.checkEmail()} />
        </label>
        ${this.suggested()}
        <label class="qm-field">
          ${t("account.login.password")}
          <input class="qm-input" name="password" type="password"
            autocomplete=${isUp ? "new-password" : "current-password"}
            placeholder=${isUp ? t("account.login.choosePassword", { n: PASSWORD_MIN }) : t("account.login.password")} />
        </label>
        ${this.signUpRows(!isUp)}
        <button class="qm-button primary" ?disabled=${status.busy}>
          ${isUp ? t("account.login.create") : t("account.signIn")}
        </button>
        ${this.pending === null ? status.line() : nothing}
        <p ?hidden=${isUp}>
          <button type="button" class="qm-link" ?disabled=${status.busy} @click=${() => this.reset()}>
            ${t("account.login.forgot")}
          </button>
        </p>
        <p ?hidden=${isUp || !linksOpenHere()}>
          <button type="button" class="qm-link" ?disabled=${status.busy} @click=${() => this.mailLink()}>
            ${t("account.login.magicLink")}
          </button>
        </p>
      </form>
    `;
  }

  private suggested(): unknown {
    const { suggestion } = this;
    if (suggestion === null) return nothing;
    return html`<button type="button" class="qm-link" @click=${() => this.takeSuggestion(suggestion)}>
      ${t("account.signup.suggest", { email: suggestion })}
    </button>`;
  }

  /**
   * The rows are always drawn and merely hidden when signing in, so a typed key and a ticked box
   * survive a switch of mode and back.
   */
  private signUpRows(hidden: boolean): unknown {
    const hint = this.keyMark === "accepted" ? t("account.signup.keyOk") : t("account.signup.keyHint");
    const waitlist = outsideLink(`${siteRoot}/waitlist`, t("account.login.joinWaitlist"));
    const terms = outsideLink(`${siteRoot}/terms`, t("account.login.terms"));
    const privacy = outsideLink(`${siteRoot}/privacy`, t("account.login.privacy"));
    return html`
      <div class="qm-sign-in-key" ?hidden=${hidden}>
        <label class="qm-field">
          ${t("account.login.inviteKey")}
          <input class="qm-input" name="inviteKey" autocomplete="off" autocapitalize="none" spellcheck="false"
            aria-invalid=${this.keyMark === "refused"} aria-describedby="qm-key-hint" @input=${() => this.checkKey()} />
        </label>
        <p class="qm-hint" id="qm-key-hint">${hint}</p>
        <p class="qm-hint">${richText("account.login.noKey", { link: waitlist })}</p>
      </div>
      <label class="qm-check" ?hidden=${hidden}>
        <input type="checkbox" name="terms" />
        <span>${richText("account.login.agree", { terms, privacy })}</span>
      </label>
    `;
  }

  private field(name: Field): HTMLInputElement | null {
    return this.root.querySelector(`[name=${name}]`);
  }

  /**
   * A field that is not in the page reads as an empty string, which the checks then treat as not
   * filled in.
   */
  private valueOf(name: Field): string {
    return this.field(name)?.value ?? "";
  }

  /**
   * There is no draw call here. The new mode reaches the screen because clearing the status line
   * runs its callback, so the clear has to come after the mode is set.
   */
  private setMode(mode: Mode): void {
    this.mode = mode;
    this.status.clear();
  }

  /**
   * The pending address goes first, so that the draw set off by setMode already shows the form
   * again.
   */
  private leavePending(mode: Mode): void {
    this.pending = null;
    this.setMode(mode);
  }

  private checkEmail(): void {
    this.suggestion = suggestEmail(this.valueOf("email"));
    this.view.draw();
  }

  /**
   * Writes to the input itself, since its value is not bound. Setting a value from code fires no
   * `change` event, so checkEmail does not run and the suggestion has to be removed here.
   */
  private takeSuggestion(email: string): void {
    const field = this.field("email");
    if (field) field.value = email;
    this.suggestion = null;
    this.view.draw();
  }

  /** Asks about a key as soon as it is whole. */
  private async checkKey(): Promise<void> {
    // A mark belongs to the text it was given for, so every keystroke takes it away before
    // anything is asked.
    this.keyMark = null;
    this.view.draw();
    const typed = this.valueOf("inviteKey");
    const key = parseInviteKey(typed);
    // A key that is only partly typed costs no request: nothing is sent at 31 digits, and the
    // question goes out at 32.
    if (!INVITE_KEY.test(key)) return;
    const answer = await backendClient.checkInviteKey(key);
    // The answer is dropped in three cases: the backend could not tell, an action is running and
    // its words must not be overwritten, or the text has changed since. If a digit is deleted
    // while the request is under way, the late answer would otherwise mark a key that is no longer
    // there.
    if (answer === "unknown" || this.status.busy || this.valueOf("inviteKey") !== typed) return;
    if (answer === "invalid") this.refuseKey();
    else this.keyMark = "accepted";
    this.view.draw();
  }

  /**
   * Marks the field and offers signing in instead. It leaves the focus alone because checkKey
   * calls it while somebody may be typing elsewhere; created moves the focus itself.
   */
  private refuseKey(): void {
    this.keyMark = "refused";
    this.status.fail(t("account.signup.keyBad"), [this.toSignIn]);
  }

  private get toSignIn(): StatusAction {
    return { words: t("account.signIn"), run: () => this.setMode("in") };
  }

  /** Says what is missing, and leads there. */
  private refuse(words: string, field: Field): void {
    this.status.fail(words);
    this.field(field)?.focus();
  }

  /**
   * Gives the trimmed address, or null after having already told the user. Callers just stop at
   * null.
   */
  private readEmail(): string | null {
    const email = this.valueOf("email").trim();
    // Asks for one @ with something on both sides and no spaces: "ann@host" passes, "ann@" and "a
    // b@host" do not. It is a check for slips and does not show that the address exists.
    if (/^[^@\s]+@[^@\s]+$/.test(email)) return email;
    this.refuse(t("account.login.enterEmail"), "email");
    return null;
  }

  /**
   * All actions of the form pass through the one status line, whose `busy` disables the buttons
   * while they run.
   */
  private run(doing: string, action: () => Promise<Outcome>): Promise<boolean> {
    return runAction(this.status, { doing, failed: t("account.failed") }, action);
  }

  private submit(event: Event): void {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    const email = this.readEmail();
    if (email === null) return;
    const password = this.valueOf("password");
    // The least length is asked of new passwords only. For signing in it is enough that the
    // password is not empty.
    if (this.mode === "up") this.signUp(email, password);
    else if (password === "") this.refuse(t("account.login.enterPassword"), "password");
    else void this.run(t("account.login.signingIn"), () => this.account.signInWithEmail(email, password));
  }

  /**
   * Checks the key, then the terms, then the password, and stops at the first that fails, so there
   * is one message and one field to focus. A password of 7 characters is refused and one of 8 goes
   * on to create.
   */
  private signUp(email: string, password: string): void {
    const key = parseInviteKey(this.valueOf("inviteKey"));
    if (!INVITE_KEY.test(key)) this.refuse(t("account.login.enterKey"), "inviteKey");
    else if (!this.field("terms")?.checked) this.refuse(t("account.login.acceptTerms"), "terms");
    else if (password.length < PASSWORD_MIN) {
      this.refuse(t("account.signup.passwordShort", { n: PASSWORD_MIN }), "password");
    } else void this.create(email, password, key);
  }

  private async create(email: string, password: string, key: string): Promise<void> {
    // Kept outside the action because runAction takes a plain Outcome, which has no room for the
    // kind that created needs.
    let outcome: CreateOutcome | undefined;
    await this.run(t("account.login.creating"), async () => {
      outcome = await this.account.createAccount(email, password, key);
      const { kind, message } = outcome;
      // Only "error" counts as a failure here. "exists" and "bad-key" pass as ok, and created
      // gives them their own words once the run is over.
      return kind === "error" ? { ok: false, message } : { ok: true };
    });
    // If createAccount throws, no outcome was ever set and this step is skipped.
    if (outcome) this.created(outcome.kind, email);
  }

  /**
   * Runs after the action has ended, so what it writes to the status line is not overwritten by
   * it. A kind without a case, such as "error", changes nothing here.
   */
  private created(kind: CreateOutcome["kind"], email: string): void {
    switch (kind) {
      case "pending":
        // Set before the clear, so that the draw it causes shows the pane, with an empty status
        // line.
        this.pending = email;
        this.status.clear();
        break;
      case "exists":
        // The trouble is the address and not the key, so the key loses its mark. The two ways on
        // are signing in and a new password for the same address.
        this.keyMark = null;
        this.status.say(t("account.signup.exists", { email }), [
          this.toSignIn,
          { words: t("account.login.resetPassword"), run: () => this.reset() },
        ]);
        break;
      case "bad-key":
        this.refuseKey();
        this.field("inviteKey")?.focus();
    }
  }

  /**
   * Uses the address in the form, so an empty or broken one is refused with the focus on it before
   * any mail is asked for.
   */
  private reset(): void {
    const email = this.readEmail();
    if (email !== null) void this.run(t("account.login.sending"), () => sendPasswordReset(email));
  }

  private mailLink(): void {
    const email = this.readEmail();
    if (email !== null) void this.run(t("account.login.sendingLink"), () => sendSignInLink(email));
  }
}
