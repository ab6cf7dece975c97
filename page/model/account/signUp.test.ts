/*
 * Checks what becomes of a failed or finished sign-up: the words shown for an error, and the kind
 * of outcome reported. Both tables build the server's refusals with `refused`, while connection
 * failures are made without a status. The expected words go through `t` as well, so no row depends
 * on the wording of a translation.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { t } from "../../../src/i18n/index.ts";
import { BackendError } from "../../backend/backendError.ts";
import { friendlyError, signUpWithInvite } from "./signUp.ts";

// `friendlyError` warns about messages it has no words for, which several rows provoke on purpose.
beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

const refused = (message: string, status = 400) => new BackendError(message, status, "x");

// Status and message both count: "what" is a plain failure with 400, but the server's trouble with
// 500.
test.each<[unknown, string]>([
  [refused(" Invalid login credentials "), t("account.error.wrongPassword")],
  [refused("Email not confirmed"), t("account.error.unconfirmed")],
  [refused("User already registered"), t("account.error.registered")],
  [refused("Request rate limit reached", 429), t("account.error.tooMany")],
  [refused("Password should be at least 8 characters"), "Password should be at least 8 characters"],
  [refused("Database error saving new user", 422), t("account.error.serverTrouble")],
  [refused("what", 500), t("account.error.serverTrouble")],
  [refused("", 503), t("account.error.serverTrouble")],
  [new BackendError("Failed to fetch"), t("account.error.unreachable")],
  [new TypeError("Failed to fetch"), t("account.error.unreachable")],
  [refused("what"), t("account.error.didntWork")],
  [undefined, t("account.error.didntWork")],
])("%s is said as %s", (error, words) => {
  expect(friendlyError(error)).toBe(words);
});

const USER = { email: "ann@boats.example", password: "correct horse", inviteKey: "k", emailRedirectTo: "/" };

// The key's state decides only late: an invalid key still gives "error" without a connection, and
// "exists" when the address is taken.
test.each([
  ["a session", "valid", { isNew: true, session: {} }, "in"],
  ["no session yet", "unknown", { isNew: true, session: null }, "pending"],
  ["a taken address", "invalid", { isNew: false, session: null }, "exists"],
  ["a refusal that says so", "valid", refused("User already exists"), "exists"],
  ["a refused key", "valid", refused("This invite key is not valid"), "bad-key"],
  ["any refusal with a key that is none", "invalid", refused("what"), "bad-key"],
  ["no connection, whatever the key", "invalid", new BackendError("Failed to fetch"), "error"],
  ["another refusal", "valid", refused("weak password"), "error"],
] as const)("a sign-up that ends with %s", async (_, key, answer, kind) => {
  // One column serves both endings: errors are thrown, anything else is the answer.
  const signUp = async () => {
    if (answer instanceof Error) throw answer;
    return answer as never;
  };
  expect((await signUpWithInvite({ checkInviteKey: async () => key, signUp }, USER)).kind).toBe(kind);
});
