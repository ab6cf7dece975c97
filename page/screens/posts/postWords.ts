// How long a post stays, and how it stands, in words.
import { clockText, weekdayDateText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { type MapPost, POST_KIND_WORDS } from "../../../src/social/mapPost.ts";
import { POST_LIFE } from "../../../src/social/sharingRules.ts";
import { timeHere } from "../../model/timeHere.ts";

export const postKindWord = ({ kind }: Pick<MapPost, "kind">): string => t(POST_KIND_WORDS[kind]);

/**
 * Both moments go through `timeHere` first, so the day named is the one on the reader's own clock.
 */
export const eventDay = (eventAt: number, nowMs: number): string => weekdayDateText(timeHere(eventAt), timeHere(nowMs));

/** Nothing where nobody knows. */
export function endWords({ eventAt, expiresAt }: MapPost, nowMs: number): string {
  // An event's day wins over the expiry, so a post with an event still names that day after
  // `expiresAt` has passed.
  if (eventAt !== null) return t("posts.ends.event", { date: eventDay(eventAt, nowMs) });
  // An expiry equal to now counts as over. Callers test for the empty string, so it must stay the
  // one sign of "no words".
  if (!Number.isFinite(expiresAt) || expiresAt <= nowMs) return "";
  const end = timeHere(expiresAt);
  // Counts calendar days, not spans of 24 hours: at 23:00, an end at 01:00 that night gives 1 and
  // reads as tomorrow, though it is two hours away.
  const days = end.dayNumber - timeHere(nowMs).dayNumber;
  if (days === 0) return t("posts.ends.today", { time: clockText(end) });
  return days === 1 ? t("posts.ends.tomorrow") : t("posts.ends.inDays", { n: days });
}

/** What its author reads on the card. */
export function endLine(post: MapPost, nowMs: number): string {
  const ends = endWords(post, nowMs);
  if (ends === "") return "";
  // The end that a comment made now would give: `quietMs` from now, but no later than `longestMs`
  // after creation. Were these 7 and 30 days, a post 28 days old could gain 2 days at most.
  const commented = Math.min(post.createdAt + POST_LIFE.longestMs, nowMs + POST_LIFE.quietMs);
  // Comments are mentioned only where one would move the end later. A post already at its cap, or
  // one with an event, gets the plain words.
  const isKeptUp = post.eventAt === null && commented > post.expiresAt;
  return t(isKeptUp ? "posts.endsComment" : "posts.endsOnly", { ends });
}

export type PostStanding = "pending" | "removed" | "live" | "ended";

export function postStanding({ pending, closed, live }: MapPost): PostStanding {
  // The order decides where flags overlap: pending hides the rest, and a closed post counts as
  // removed even if `live` is still set.
  if (pending) return "pending";
  if (closed) return "removed";
  return live ? "live" : "ended";
}

/** Its kind, and that it is over. */
export function kindLine(post: MapPost): string {
  const kind = postKindWord(post);
  const standing = postStanding(post);
  // Pending and live posts both fall through to the bare kind.
  if (standing === "removed") return t("posts.kindClosed", { kind });
  return standing === "ended" ? t("posts.kindEnded", { kind }) : kind;
}

/** Of one that others do not see yet. */
export function pendingWords({ state, message }: NonNullable<MapPost["pending"]>): string {
  // `||` rather than `??`, so an empty message gets the general words too.
  if (state === "failed") return t("posts.notPosted", { why: message || t("posts.refused") });
  if (state === "sending") return t("posts.publishing");
  return t(navigator.onLine ? "posts.waiting" : "posts.offline");
}
