// What friends and follows ask of the backend: the answer, or a failure that can be worded.
import { type MessageKey, t } from "../../../src/i18n/index.ts";
import { labelledCall } from "../../backend/backendCall.ts";
import type { BackendAnswer, BackendClient } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import type { Outcome } from "../outcome.ts";

/**
 * Wraps backend calls so that a failure travels as a thrown error, then turns such an error into
 * text for a person. `answerOf` gives back the data of an answer or throws the problem. Whoever
 * catches it passes it to `refusedOutcome`, which looks up the error's hint in a fixed table of
 * refusals and uses the caller's own failure text for hints the table lacks.
 */
export type FriendsClient = Pick<BackendClient, "rpc" | "select" | "remove">;

/** Fails with a `BackendError`. */
export async function answerOf(label: string, ask: (signal: AbortSignal) => Promise<BackendAnswer>): Promise<unknown> {
  const { result, problem } = await labelledCall(label, ask);
  if (problem) throw problem;
  // With neither problem nor result this gives undefined, so a caller that needs a certain shape
  // has to check it.
  return result?.data;
}

type Refusal = "social.friends.cannotAsk" | "social.follow.cannot" | PlainRefusal;
type PlainRefusal = Extract<
  MessageKey,
  | "social.friends.dayLimit"
  | "social.friends.openLimit"
  | "social.friends.requestGone"
  | "social.friends.rateLimited"
  | "social.follow.limit"
>;

/** A decline is never told to who asked: it reads as any other "not now". */
const REFUSALS: ReadonlyMap<string | null, Refusal> = new Map<string, Refusal>([
  ["self", "social.friends.cannotAsk"],
  ["blocked", "social.friends.cannotAsk"],
  ["not_visible", "social.friends.cannotAsk"],
  ["declined_recently", "social.friends.cannotAsk"],
  ["day_limit", "social.friends.dayLimit"],
  ["open_limit", "social.friends.openLimit"],
  ["request_gone", "social.friends.requestGone"],
  ["rate_limited", "social.friends.rateLimited"],
  ["cannot_follow", "social.follow.cannot"],
  ["follow_limit", "social.follow.limit"],
]);

export function refusedOutcome(error: unknown, name: string, failed: string): Outcome & { readonly ok: false } {
  const problem = BackendError.of(error);
  // The hint may be null, which no entry has, so such an error ends in `problemWords` with the
  // caller's text.
  const key = REFUSALS.get(problem.hint);
  if (key === undefined) return { ok: false, message: problemWords(problem, failed) };
  // Just these two texts have a place for a name; an empty one, as `cancelRequest` passes, becomes
  // the general word for a sailor.
  const isNamed = key === "social.friends.cannotAsk" || key === "social.follow.cannot";
  return { ok: false, message: isNamed ? t(key, { name: name || t("social.news.aSailor") }) : t(key) };
}
