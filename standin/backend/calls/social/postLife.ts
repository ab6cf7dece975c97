// How long a post stays up: a week after its last comment, and an event until the day after it.
import { POST_LIFE } from "../../../../src/social/sharingRules.ts";
import type { Database } from "../../store/database.ts";

const DAY_MS = 86_400_000;

/** `eventOn`: the day of an event. */
export const postEnd = (createdMs: number, eventOn: string | null): number =>
  eventOn === null ? createdMs + POST_LIFE.quietMs : Date.parse(`${eventOn}T00:00:00Z`) + 2 * DAY_MS;

export function postCommented(db: Database, post: string): void {
  db.run(
    `UPDATE map_posts SET expires_at = min(created_at + ${POST_LIFE.longestMs}, :clock + ${POST_LIFE.quietMs})
    WHERE id = :post AND event_on IS NULL AND expires_at > :clock`,
    { post },
  );
}
