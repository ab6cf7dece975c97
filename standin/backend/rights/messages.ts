// Who reads and writes in which thread: "c:" and a boat, "d:" and two accounts, "f:" and a flotilla, "p:" and a post or
// a log entry.
import type { Asked } from "../asked.ts";
import { hasCrewsPast, isAboard, mayPassOn, wasAboard } from "./crews.ts";
import { isInFlotilla, MY_BOATS, MY_FLOTILLAS } from "./flotillas.ts";
import { areCrewMates, notBlocked, standingTo } from "./people.ts";
import { ENTRIES_SEEN, POSTS_SEEN, seesEntry, seesPost } from "./posts.ts";

/** By whom what stands in a thread is read. Writing into it is another right. */
const READS: ReadonlyMap<string, (id: string, asked: Asked) => boolean> = new Map([
  ["c:", (id, asked) => isAboard(id, asked) || hasCrewsPast(id, asked)],
  ["d:", (id, { me }) => id.split(":").includes(me)],
  ["f:", isInFlotilla],
  ["p:", (id, asked) => seesPost(id, asked) || seesEntry(id, asked)],
]);

export const readsThread = ({ p_thread }: { readonly p_thread: string }, asked: Asked): boolean =>
  READS.get(p_thread.slice(0, 2))?.(p_thread.slice(2), asked) ?? false;

interface Words {
  readonly thread: string;
  readonly sender: string;
  readonly sentMs: number;
}

/**
 * Writing into a thread now. Everybody hands in their own words, and who is aboard also those of the crew; direct messages go
 * another way. Not true: the word for why not. "retry" says no more than that the crew is not known to be so yet.
 */
export function mayWrite({ thread, sender, sentMs }: Words, asked: Asked): true | string {
  const [kind, id] = [thread.slice(0, 2), thread.slice(2)];
  if (kind === "c:") return mayPassOn({ vessel: id, sender, sentMs }, asked) || "retry";
  if (sender !== asked.me || kind === "d:") return "not_sent";
  if (kind === "f:") return isInFlotilla(id, asked) || "not_in_flotilla";
  return (isOpenThread(id, asked) && readsThread({ p_thread: thread }, asked)) || "post_ended";
}

/** Direct messages. Not true: the word for why not. */
export function mayWriteTo(person: string, asked: Asked): true | string {
  const standing = standingTo(asked, person);
  const isThere = asked.db.get("SELECT 1 FROM profiles WHERE id = :person", { person }) !== undefined;
  if (standing === "self" || !isThere) return "not_sent";
  return standing !== "blocked" || "not_taking";
}

/** Of a post that is up, or of a log entry. */
const isOpenThread = (id: string, { db }: Asked): boolean =>
  db.get(
    `SELECT 1 FROM map_posts WHERE id = :id AND NOT closed AND expires_at > :clock
    UNION ALL SELECT 1 FROM log_entries WHERE id = :id`,
    { id },
  ) !== undefined;

/** A file of a message, for who reads the message; crew mates may have it before the backend has. */
export function seesChatFile(path: string, asked: Asked): boolean {
  const [uploader = "", rest = ""] = path.split("/");
  const { db, me } = asked;
  const file = rest.slice(0, 36);
  if (uploader === me || areCrewMates(uploader, asked)) return true;
  return db
    .all<{ thread: string }>(
      `SELECT DISTINCT messages.thread FROM message_files JOIN messages
        ON messages.thread = message_files.thread AND messages.sender = message_files.uploader
      WHERE file = :file AND uploader = :uploader AND instr(body, :named) > 0 AND ${MESSAGES_OF_SEEN}`,
      { me, file, uploader, named: `${uploader}-${file}` },
    )
    .some(({ thread }) => readsThread({ p_thread: thread }, asked));
}

/** Rows of `messages` in threads that the caller reads. What a crew wrote at sea comes days later; own words are there always. */
export const MESSAGES_OF_SEEN = `(CASE WHEN messages.thread GLOB 'c:*'
  THEN (${wasAboard("substr(messages.thread, 3)", "messages.sent_ms")}
    OR (messages.sender IS :me AND substr(messages.thread, 3) IN ${MY_BOATS}))
  ELSE messages.sender IS :me OR ${notBlocked("messages.sender")} END)`;
/** Those whose thread is the caller's own. Of posts those with a comment or by the caller. */
export const MY_MESSAGES = `(messages.thread IN (SELECT 'c:' || vessel FROM crew_stays WHERE account = :me)
    OR messages.thread IN (SELECT 'f:' || flotilla FROM ${MY_FLOTILLAS})
    OR messages.thread GLOB 'd:' || :me || ':*' OR messages.thread GLOB 'd:*:' || :me
    OR messages.thread IN (SELECT 'p:' || id FROM map_posts WHERE author = :me
      UNION SELECT 'p:' || id FROM log_entries WHERE author = :me)
    OR messages.thread IN (SELECT thread FROM messages AS mine WHERE mine.sender = :me AND mine.thread GLOB 'p:*'
      AND mine.thread NOT IN (SELECT 'p:' || id FROM log_entries WHERE NOT ${ENTRIES_SEEN}
        UNION ALL SELECT 'p:' || id FROM map_posts WHERE NOT ${POSTS_SEEN})))
  AND ${MESSAGES_OF_SEEN}`;
