// How much one may write, and to strangers how much before they reply.
import type { Asked } from "../../asked.ts";
import { areCrewMates, areFriends, mayWriteTo, shareFlotilla } from "../../rights.ts";

const PER_MINUTE = 30;
const PER_DAY = 1000;
const BEFORE_REPLY = 3;
const NEW_THREADS_PER_DAY = 10;
/** A reply lifts the limit for so long. */
const REPLY_LIFTS_MS = 90 * 86_400_000;
const DAY_MS = 86_400_000;

/** A refusal's code, or nothing. */
export function whyTooMany({ db, me, nowMs }: Asked): string | null {
  const since = (from: number) =>
    db.get<{ n: number }>("SELECT count(*) AS n FROM messages WHERE sender = :me AND created_us > :from", {
      ...{ me, from: from * 1000 },
    })?.n ?? 0;
  if (since(nowMs - DAY_MS) >= PER_DAY) return "rate_day";
  return since(nowMs - 60_000) >= PER_MINUTE ? "rate_minute" : null;
}

/** How many more lines the other one gets before a reply; null: no limit. */
export function leftFor(asked: Asked, person: string): number | null {
  if (areFriends(person, asked) || areCrewMates(person, asked) || shareFlotilla(person, asked)) return null;
  const { db, me, nowMs } = asked;
  const thread = threadWith(me, person);
  const reply = db.get<{ ms: number | null }>(
    "SELECT max(sent_ms) AS ms FROM messages WHERE thread = :thread AND sender = :person",
    { thread, person },
  );
  if (reply?.ms != null && reply.ms > nowMs - REPLY_LIFTS_MS) return null;
  const sent = db.get<{ n: number }>(
    "SELECT count(*) AS n FROM messages WHERE thread = :thread AND sender = :me AND sent_ms > :after",
    { thread, me, after: reply?.ms ?? 0 },
  );
  return Math.max(0, BEFORE_REPLY - (sent?.n ?? 0));
}

/** A refusal's code for a direct message, or nothing. */
export function whyNotTo(asked: Asked, person: string): string | null {
  const { db, me, nowMs } = asked;
  const may = mayWriteTo(person, asked);
  if (may !== true) return may;
  const left = leftFor(asked, person);
  if (left === 0) return "wait_reply";
  if (left === BEFORE_REPLY) {
    const begun = db.get<{ n: number }>(
      `SELECT count(*) AS n FROM (SELECT thread, min(created_us) AS first, sender FROM messages
        WHERE thread GLOB 'd:*' GROUP BY thread) WHERE sender = :me AND first > :day`,
      { me, day: (nowMs - DAY_MS) * 1000 },
    );
    if ((begun?.n ?? 0) >= NEW_THREADS_PER_DAY) return "new_threads_day";
  }
  return whyTooMany(asked);
}

const threadWith = (a: string, b: string): string => `d:${[a, b].sort().join(":")}`;
