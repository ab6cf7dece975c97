// What stands under /auth/v1: signing up, in and out, and what the links in mails open.
import { type JsonRecord, recordOf } from "../../../src/json.ts";
import { badRequest, notThere, Refusal } from "../refusal.ts";
import type { Accounts, MailKind } from "./accounts.ts";

const MAIL_KINDS: readonly MailKind[] = ["confirm", "reset", "sign-in"];

export interface AuthRequest {
  /** What follows /auth/v1/. */
  readonly path: string;
  readonly query: URLSearchParams;
  readonly body: unknown;
  /** Empty without one. */
  readonly token: string;
  /** Addresses that a mail's link may lead to begin with one of these. */
  readonly homes: readonly string[];
}

export async function answerAuth(accounts: Accounts, request: AuthRequest): Promise<unknown> {
  const { path, token, query } = request;
  const body = recordOf(request.body);
  switch (path) {
    case "token":
      return answerToken(accounts, query.get("grant_type"), body);
    case "accounts":
      return accounts.signUp(
        textIn(body, "email"),
        textIn(body, "password"),
        textIn(body, "invite_key"),
        homeOf(request, body),
      );
    case "invite-key":
      return accounts.isInvited(textIn(body, "key")) ? "valid" : "invalid";
    case "sign-out":
      accounts.signOut(accounts.callerOf(token));
      return null;
    case "mail": {
      const kind = MAIL_KINDS.find((one) => one === body.kind);
      if (!kind) throw badRequest("Unknown kind of mail");
      accounts.sendMail(kind, textIn(body, "email"), homeOf(request, body));
      return null;
    }
    default:
      throw notThere(`/auth/v1/${path}`);
  }
}

function answerToken(accounts: Accounts, grant: string | null, body: JsonRecord): unknown {
  switch (grant) {
    case "password":
      return accounts.signIn(textIn(body, "email"), textIn(body, "password"));
    case "refresh_token":
      return accounts.refresh(textIn(body, "refresh_token"));
    case "link":
      return accounts.signInWithLink(textIn(body, "token"));
    default:
      throw new Refusal(422, "unsupported_grant_type", "Unknown grant type");
  }
}

function textIn(body: JsonRecord, field: string): string {
  const value = body[field];
  // Not 400: that would tell a device that its refresh token is refused for good.
  if (typeof value !== "string") throw new Refusal(422, "validation_failed", `${field} is missing`);
  return value;
}

/** A link with a sign-in must not lead to somebody else's page. */
function homeOf({ homes }: AuthRequest, { redirect_to: wanted }: JsonRecord): string {
  const [first = ""] = homes;
  const isOurs = typeof wanted === "string" && homes.some((home) => wanted === home || wanted.startsWith(`${home}/`));
  return isOurs ? wanted : first;
}

const pageOf = (title: string, content: string): string => `<!doctype html>
<meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${title}</title>
<style>
  body { max-width: 22rem; margin: 3rem auto; padding: 0 1rem; font: 1.1rem system-ui }
  input, button { box-sizing: border-box; width: 100%; margin: .5rem 0; padding: .6rem; font: inherit }
</style>
${content}
`;

/** What a mailed link for a new password opens. */
export const newPasswordPage = (token: string): string =>
  pageOf(
    "New password",
    `<form method="post"><input type="hidden" name="token" value="${token.replace(/[^\w-]/g, "")}">
<label>New password<input type="password" name="password" autocomplete="new-password" minlength="8" required></label>
<button>Save</button></form>`,
  );

/** `problem`: words of the backend's own. */
export const badLinkPage = (problem: string): string => pageOf("Quillomarn", `<p role="alert">${problem}.</p>`);
