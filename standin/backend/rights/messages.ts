// Who reads and writes in which thread: "c:" and a boat, "d:" and two accounts, "f:" and a flotilla, "p:" and a post or
// a log entry.
import type { Asked } from "../asked.ts";
import { hasCrewsPast, isAboard, wasAboard } from "./crews.ts";
import { isInFlotilla, MY_FLOTILLAS } from "./flotillas.ts";
import { areCrewMates, notBlocked, standingTo } from "./people.ts";
import { ENTRIES_SEEN, seesEntry, seesPost } from "./posts.ts";

const IN_THREAD: ReadonlyMap<string, (id: string, asked: Asked) => boolean> = new Map([
  ["c:", (id, asked) => isAboard(id, asked) || hasCrewsPast(id, asked)],
  ["d:", (id, { me }) => id.split(":").includes(me)],
  ["f:", isInFlotilla],
  ["p:", (id, asked) => seesPost(id, asked) || seesEntry(id, asked)],
]);

export const isInThread = ({ p_thread }: { readonly p_thread: string }, asked: Asked): boolean =>
  IN_THREAD.get(p_thread.slice(0, 2))?.(p_thread.slice(2), asked) ?? false;

/** A file of a message, for who can read the message; crew mates may have it before the backend has. */
export function seesChatFile(path: string, asked: Asked): boolean {
  const [uploader = "", rest = ""] = path.split("/");
  const { db, me } = asked;
  const file = rest.slice(0, 36);
  if (uploader === me || areCrewMates(uploader, asked)) return true;
  if (standingTo(asked, uploader) === "blocked") return false;
  return db
    .all<{ thread: string }>("SELECT thread FROM message_files WHERE file = :file AND uploader = :uploader", {
      ...{ file, uploader },
    })
    .some(({ thread }) => isInThread({ p_thread: thread }, asked));
}

/** Rows of `messages` in threads that the caller reads. */
export const MESSAGES_OF_SEEN = `(CASE WHEN messages.thread GLOB 'c:*'
  THEN ${wasAboard("substr(messages.thread, 3)", "messages.created_us / 1000")}
  ELSE messages.sender IS :me OR ${notBlocked("messages.sender")} END)`;
/** Those whose thread is the caller's own. Of posts those with a comment or by the caller. */
export const MY_MESSAGES = `(messages.thread IN (SELECT 'c:' || vessel FROM crew_stays WHERE account = :me)
    OR messages.thread IN (SELECT 'f:' || flotilla FROM ${MY_FLOTILLAS})
    OR messages.thread GLOB 'd:' || :me || ':*' OR messages.thread GLOB 'd:*:' || :me
    OR messages.thread IN (SELECT 'p:' || id FROM map_posts WHERE author = :me
      UNION SELECT 'p:' || id FROM log_entries WHERE author = :me)
    OR messages.thread IN (SELECT thread FROM messages AS mine WHERE mine.sender = :me AND mine.thread GLOB 'p:*'
      AND mine.thread NOT IN (SELECT 'p:' || id FROM log_entries WHERE NOT ${ENTRIES_SEEN})))
  AND ${MESSAGES_OF_SEEN}`;
