/*
 * Runs the hand-off decision through a table of cases. Each row names only the facts that differ
 * from a quiet start, where the core is ready, refreshes its own session and nobody is signed in.
 */
import { expect, test } from "vitest";
import { type HandOffFacts, sessionHandOff } from "./sessionHandOff.ts";

/** A session of that sign-in. */
const session = (session_id: string, count = 1) => {
  // The same id with another count gives a different token of the same sign-in, as after a
  // refresh: `session("a")` and `session("a", 2)` differ in text but share their lineage.
  const claims = Buffer.from(JSON.stringify({ session_id, count })).toString("base64url");
  return { accessToken: `a.${claims}.b`, refreshToken: `${count}`, expiresAt: 0 };
};
const facts: HandOffFacts = {
  coreRefreshes: true,
  coreReady: true,
  page: null,
  core: null,
  refused: null,
  signedOut: new Set(),
};

// The row with refused "b" shows that a refusal counts only against its own sign-in: the page's
// "a" is still handed over, and is dropped only when "a" itself was refused.
test.each<[what: string, facts: Partial<HandOffFacts>, answer: string]>([
  ["nobody is signed in", {}, "none"],
  ["the core is not there yet", { coreReady: false, page: session("a") }, "none"],
  ["both have the same", { page: session("a"), core: session("a") }, "none"],
  ["the page refreshes", { coreRefreshes: false, page: session("a", 2), core: session("a") }, "hand-page"],
  ["the page signed out and refreshes", { coreRefreshes: false, core: session("a") }, "hand-page"],
  ["the core has refreshed", { page: session("a"), core: session("a", 2) }, "take-core"],
  ["another sign-in on the page", { page: session("b"), core: session("a") }, "hand-page"],
  ["the page alone", { page: session("a"), refused: "b" }, "hand-page"],
  ["the page alone, refused", { page: session("a"), refused: "a" }, "drop-page"],
  ["the core alone", { core: session("a") }, "take-core"],
  ["the core alone, signed out here", { core: session("a"), signedOut: new Set(["a"]) }, "hand-page"],
])("%s", (_, given, answer) => expect(sessionHandOff({ ...facts, ...given })).toBe(answer));
