// What is done by a mail: confirming an address, a new password, and signing in by a link.
import { html } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import { backendClient, type MailPurpose } from "../../../backend/backendClient.ts";
import { pageBridge } from "../../../core/serviceBridge.ts";
import { richText } from "../../../elements/richText.ts";
import { runAction, type StatusLine } from "../../../elements/statusLine.ts";
import { friendlyError } from "../../../model/account/signUp.ts";
import type { Outcome } from "../../../model/outcome.ts";
import { nativeHost } from "../../../platform/nativeHost.ts";

async function send(kind: MailPurpose, email: string, sent: string): Promise<Outcome> {
  try {
    await backendClient.sendMail(kind, email, location.origin + location.pathname);
    return { ok: true, message: sent };
  } catch (error) {
    return { ok: false, message: friendlyError(error) };
  }
}

export const sendPasswordReset = (email: string): Promise<Outcome> =>
  send("reset", email, t("account.signup.resetSent", { email }));

export const sendSignInLink = (email: string): Promise<Outcome> => send("sign-in", email, t("account.login.linkSent"));

const sendConfirmation = (email: string): Promise<Outcome> =>
  send("confirm", email, t("account.signup.resent", { email }));

/** A link opens the browser, not the window of a desktop's or phone's application. */
export const linksOpenHere = (): boolean => nativeHost === null && pageBridge() === undefined;

const LINK = /^#sign-in=([\w-]+)$/;

/** What a mailed sign-in link brought this page. It is good once, so it does not stay in the address. */
export function takeSignInLink(): string | null {
  const token = LINK.exec(location.hash)?.[1] ?? null;
  if (token !== null) history.replaceState(history.state, "", location.pathname + location.search);
  return token;
}

export interface CheckEmailActions {
  /** The address was wrong. */
  readonly change: () => void;
  readonly signIn: () => void;
}

/** After a sign-up, until the link in the mail was opened. */
export function checkEmailPane(email: string, status: StatusLine, { change, signIn }: CheckEmailActions): unknown {
  const resend = () =>
    runAction(status, { doing: t("account.login.sending"), failed: t("account.failed") }, () =>
      sendConfirmation(email),
    );
  const changeIt = html`<button type="button" class="qm-link" @click=${change}>${t("account.login.changeIt")}</button>`;
  return html`
    <h2>${t("account.login.checkEmail")}</h2>
    <p>${richText("account.signup.pending", { email: html`<b>${email}</b>` })}</p>
    <p>${richText("account.signup.wrongAddress", { change: changeIt })}</p>
    ${status.line()}
    <div class="qm-actions">
      <button type="button" class="qm-button" ?disabled=${status.busy} @click=${resend}>${t("account.login.resend")}</button>
      <button type="button" class="qm-button primary" @click=${signIn}>${t("account.signIn")}</button>
    </div>
  `;
}
