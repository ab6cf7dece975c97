// Why the backend refused what somebody wrote, in words.
import type { OutboxKind, OutboxState } from "../account/outboxItem.ts";
import { type MessageKey, t, wordsOf } from "../i18n/index.ts";

/**
 * The word "day_limit" is the same for several kinds of write, so the kind picks the sentence. A
 * kind that has no entry here gets the general words.
 */
const DAY_LIMITS: ReadonlyMap<OutboxKind, MessageKey> = new Map([
  ["place_add", "places.refusal.dayLimitPlaces"],
  ["place_edit", "places.refusal.dayLimitChanges"],
  ["place_suggest", "places.refusal.dayLimitSuggestions"],
  ["review_put", "places.refusal.dayLimitReviews"],
]);

/**
 * Holds for whatever kind of write was refused. "day_limit" is absent because `outboxFailureWords`
 * looks it up by kind instead.
 */
const REFUSED_WRITES: ReadonlyMap<string, MessageKey> = new Map([
  ["stale", "places.outbox.stale"],
  ["fields", "places.refusal.fields"],
  ["gone", "places.refusal.gone"],
  ["not_yours", "places.refusal.notYours"],
  ["yours", "places.refusal.yours"],
  ["own_place", "places.refusal.ownPlace"],
  ["unchanged", "places.refusal.unchanged"],
  ["not_available", "places.refusal.notAvailable"],
  ["rate_limited", "places.refusal.rateLimited"],
  ["text_rule", "places.textRule"],
]);

/** What stands after "Not sent: ". */
export function outboxFailureWords({ state, refusal }: OutboxState, rpc: OutboxKind): string {
  // The refusal counts only once the state is "failed"; in any other state the words are about the
  // connection, whatever `refusal` holds.
  if (state !== "failed") return t("places.outbox.notConnected");
  // For "day_limit" only the first map is asked, never both. A word that is in neither, such as
  // one the backend adds later, ends at `places.refused`, so there are words for it too.
  const key = refusal === "day_limit" ? DAY_LIMITS.get(rpc) : REFUSED_WRITES.get(refusal ?? "");
  return wordsOf(key ?? "places.refused");
}

/**
 * Here one sentence for the day's limit is enough, as posts are the only thing written.
 */
const REFUSED_POSTS: ReadonlyMap<string, MessageKey> = new Map([
  ["day_limit", "posts.refusal.dayLimit"],
  ["fields", "posts.refusal.fields"],
  ["text_rule", "places.textRule"],
]);

/** What stands after "Not posted: ". */
export const postFailureWords = ({ refusal }: Pick<OutboxState, "refusal">): string =>
  wordsOf(REFUSED_POSTS.get(refusal ?? "") ?? "posts.refused");

/**
 * Messages have refusal words of their own, such as "rate_day" where the other maps have
 * "day_limit". "text_rule" also leads to another sentence than it does for places and posts.
 */
const REFUSED_MESSAGES: ReadonlyMap<string, MessageKey> = new Map([
  ["length", "messages.refused.length"],
  ["not_taking", "messages.refused.notTaking"],
  ["rate_minute", "messages.refused.rateMinute"],
  ["rate_day", "messages.refused.rateDay"],
  ["wait_reply", "messages.refused.waitReply"],
  ["new_threads_day", "messages.refused.newThreadsDay"],
  ["not_in_flotilla", "messages.refused.notInFlotilla"],
  ["post_ended", "messages.refused.postEnded"],
  ["text_rule", "messages.refused.textRule"],
]);

/** `name`: the other person's. */
export const messageRefusalText = (refusal: string, name: string): string =>
  wordsOf(REFUSED_MESSAGES.get(refusal) ?? "messages.notSent", { name });
