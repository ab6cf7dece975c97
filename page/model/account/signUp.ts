// How a sign-up can end, and the words for what the sign-in server answers.
import { t } from "../../../src/i18n/index.ts";
import type { BackendClient } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import { updateRequired } from "../../backend/versionGate.ts";

export type SignUpOutcome =
  /** Signed in at once; a confirmation was mailed; the address has an account; the invite key was refused. */
  { readonly kind: "in" | "pending" | "exists" | "bad-key" } | { readonly kind: "error"; readonly error: unknown };

export interface NewAccount {
  readonly email: string;
  readonly password: string;
  readonly inviteKey: string;
  /** Where the link in the confirmation's mail leads. */
  readonly emailRedirectTo: string;
}

export async function signUpWithInvite(
  client: Pick<BackendClient, "checkInviteKey" | "signUp">,
  { email, password, inviteKey, emailRedirectTo }: NewAccount,
): Promise<SignUpOutcome> {
  const key = await client.checkInviteKey(inviteKey);
  try {
    const { isNew, session } = await client.signUp(email, password, inviteKey, emailRedirectTo);
    if (!isNew) return { kind: "exists" };
    return { kind: session ? "in" : "pending" };
  } catch (error) {
    const failed = BackendError.of(error);
    if (failed.isTransport) return { kind: "error", error };
    if (/already (?:been )?registered|already exists/i.test(failed.message)) return { kind: "exists" };
    if (/invite key/i.test(failed.message) || key === "invalid") return { kind: "bad-key" };
    return { kind: "error", error };
  }
}

const BY_MESSAGE = [
  [/invalid login credentials/i, "account.error.wrongPassword"],
  [/email not confirmed/i, "account.error.unconfirmed"],
  [/already (?:been )?registered/i, "account.error.registered"],
  [/rate limit|too many/i, "account.error.tooMany"],
] as const;
/** About the password or the invite: the server's own words tell more. */
const SHOWN = /password should be|weak password|invite/i;
const NO_WAY = /failed to fetch|networkerror|load failed/i;
const TROUBLE = /time[d]?\s?out|database error|unexpected_failure/i;

/** The words for a failed sign-in, sign-up or deletion. */
export function friendlyError(error: unknown): string {
  if (updateRequired()) return t("account.error.updateRequired");
  const { status, isTransport, message: given } = BackendError.of(error ?? "");
  const message = given.trim();
  if (error instanceof BackendError && isTransport) {
    return t(status > 0 ? "account.error.serverTrouble" : "account.error.unreachable");
  }
  const known = BY_MESSAGE.find(([pattern]) => pattern.test(message));
  if (known) return t(known[1]);
  if (SHOWN.test(message)) return message;
  if (message !== "") console.warn("sign-in:", message);
  if (NO_WAY.test(message) && status === 0) return t("account.error.unreachable");
  const isTrouble = status === 408 || status >= 500 || NO_WAY.test(message) || TROUBLE.test(message);
  return t(isTrouble ? "account.error.serverTrouble" : "account.error.didntWork");
}
