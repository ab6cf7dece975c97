// Who sees posts on the chart, log entries, and the pages of people.
import { POST_LIFE } from "../../../src/social/sharingRules.ts";
import type { Asked } from "../asked.ts";
import { MY_FRIENDS } from "./boats.ts";
import { FLEETS, MY_BOATS, MY_FLOTILLAS } from "./flotillas.ts";
import { notBlocked, notHidden } from "./people.ts";

/** Rows of `map_posts`. */
export const POSTS_SEEN = `(map_posts.author = :me OR (${notHidden("post", "map_posts.id")}
  AND ${notBlocked("map_posts.author")}))`;
/** Those that are up; for who wrote one or a comment to it also a while after its end. */
export const POSTS_REMEMBERED = `((NOT closed AND expires_at > :clock) OR (expires_at > :clock - ${POST_LIFE.remembersMs}
  AND (map_posts.author = :me
    OR EXISTS (SELECT 1 FROM messages WHERE thread = 'p:' || map_posts.id AND sender = :me))))`;

export const seesPost = (id: string, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 FROM map_posts WHERE id = :id AND ${POSTS_SEEN} AND (author = :me OR ${POSTS_REMEMBERED})`, {
    ...{ id, me },
  }) !== undefined;

/** Friends, crew and flotillas. */
const MATES = `(SELECT * FROM ${MY_FRIENDS} UNION SELECT account FROM seats WHERE vessel IN ${MY_BOATS}
  UNION SELECT account FROM seats WHERE vessel IN (SELECT vessel FROM ${FLEETS} WHERE flotilla IN ${MY_FLOTILLAS}))`;

/** What a person shows beside name, face and words: to all sailors or to mates alone, as they chose. */
const pageSeen = (person: string): string => `(${person} = :me OR (${notBlocked(person)}
  AND (${person} IN (SELECT profiles.id FROM profiles WHERE is_shown) OR ${person} IN ${MATES})))`;

export const seesPersonPage = (person: string, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 FROM profiles AS whose WHERE whose.id = :person AND ${pageSeen("whose.id")}`, { person, me }) !==
  undefined;

/** Rows of `log_entries`. */
export const ENTRIES_SEEN = `(log_entries.author = :me OR (${notHidden("log", "log_entries.id")}
  AND ${pageSeen("log_entries.author")}))`;

export const seesEntry = (id: string, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 FROM log_entries WHERE id = :id AND ${ENTRIES_SEEN}`, { id, me }) !== undefined;
