// Messages between people, crews and flotillas, and the comments to posts.
import { breaksTextRule } from "../../../../src/places/textRule.ts";
import { list, matching, optional, record, text, time, uuid, whole } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import {
  isOwnPath,
  MESSAGES_OF_SEEN,
  MY_MESSAGES,
  mayWrite,
  readsThread,
  seesChatFile,
  signedIn,
} from "../../rights.ts";
import { nextStampUs, stampOf, stampText } from "../../store/stamps.ts";
import { call, type Subject } from "../../subject.ts";
import { postCommented } from "../social/postLife.ts";
import { PART_MAX_BYTES, rememberFiles, storedFileType } from "./messageFiles.ts";
import { leftFor, whyNotTo, whyTooMany } from "./messageLimits.ts";
import { tellReaders } from "./readers.ts";

/**
 * Limits both the lines brought in one call and the lines asked for in one page.
 */
const LINES_MAX = 100;
const BODY_MAX = 1000;
/** Longer texts than that are read, to be refused with a word. */
const READ_MAX = 20_000;
/**
 * Fills the id half of a cursor when the caller gives only a time.
 */
const NO_ID = "00000000-0000-0000-0000-000000000000";
const MARKS_MAX = 200;

/**
 * A crew's thread carries up to 64 characters of any kind but line breaks, a direct one two ids,
 * and the other two kinds a single id.
 */
const thread = matching(/^(?:c:.{1,64}|d:[0-9a-f-]{36}:[0-9a-f-]{36}|[fp]:[0-9a-f-]{36})$/);
const count = whole(1, LINES_MAX);

interface Line {
  readonly id: string;
  readonly thread: string;
  readonly sender: string;
  readonly body: string;
  readonly sent_at: string;
}
/**
 * The body may be empty or far too long here, because a failure at this point would concern the
 * whole call. The length rule is applied to each line later, and the others still go through.
 */
const readLine = record<Line>({ id: uuid, thread, sender: uuid, body: text(READ_MAX, 0), sent_at: time });

/**
 * sent_ms is the writer's time in milliseconds, created_us the server's stamp in microseconds. The
 * sender becomes null when the account is deleted.
 */
interface StoredLine {
  readonly id: string;
  readonly thread: string;
  readonly sender: string | null;
  readonly body: string;
  readonly sent_ms: number;
  readonly created_us: number;
}

const timesOf = ({ sent_ms, created_us }: Pick<StoredLine, "sent_ms" | "created_us">) => ({
  sent_at: new Date(sent_ms).toISOString(),
  created_at: stampText(created_us),
});
const shown = ({ id, thread: of, sender, body, ...times }: StoredLine) => ({
  ...{ id, thread: of, sender, body },
  ...timesOf(times),
});

/**
 * Asks nothing about rights. Callers must check that the asker may know of the line before they
 * answer from it.
 */
const heldLine = ({ db }: Asked, id: string): StoredLine | undefined =>
  db.get<StoredLine>("SELECT * FROM messages WHERE id = :id", { id });

/** Nobody writes in the future: that would stay the newest line for ever. */
function store(asked: Asked, { id, thread: to, sender, body, sent_at }: Line): StoredLine {
  const { db, nowMs } = asked;
  // The stamp comes from the server and not from the writer's clock, because chat_since pages by
  // it. A line written hours ago offline still lands after what readers have already fetched.
  const created_us = nextStampUs(db, nowMs);
  const line = { id, thread: to, sender, body, sent_ms: Math.min(Date.parse(sent_at), nowMs), created_us };
  db.run("INSERT INTO messages VALUES (:id, :thread, :sender, :body, :sent_ms, :created_us)", line);
  rememberFiles(db, line);
  if (to.startsWith("p:")) postCommented(db, to.slice(2));
  return line;
}

/**
 * Spreading counts code points and not UTF-16 units, so 1000 emoji of two units each still pass. A
 * body of blanks alone does not.
 */
const isLength = (body: string): boolean => body.trim() !== "" && [...body].length <= BODY_MAX;

/** What becomes of a line that nobody has brought before: null when it is taken. */
function whyNot(asked: Asked, { thread: to, sender, body, sent_at }: Line): string | null {
  // The cheap check comes first, then the right to write, then the rule for comments. A crew's
  // lines are exempt from the rate limits, since one member may bring many for the others.
  if (!isLength(body)) return "length";
  const may = mayWrite({ thread: to, sender, sentMs: Math.min(Date.parse(sent_at), asked.nowMs) }, asked);
  if (may !== true) return may;
  if (to.startsWith("p:") && breaksTextRule(body)) return "text_rule";
  return to.startsWith("c:") ? null : whyTooMany(asked);
}

export const messages: Subject = {
  schema: [
    `CREATE TABLE messages (id TEXT PRIMARY KEY, thread TEXT NOT NULL,
      sender TEXT REFERENCES accounts ON DELETE SET NULL, body TEXT NOT NULL, sent_ms INTEGER NOT NULL,
      created_us INTEGER NOT NULL) STRICT;
    CREATE INDEX messages_by_thread ON messages (thread, sent_ms);
    CREATE INDEX messages_by_time ON messages (created_us);
    CREATE INDEX messages_by_sender ON messages (sender, created_us);
    CREATE TABLE message_files (file TEXT NOT NULL, uploader TEXT NOT NULL, thread TEXT NOT NULL,
      PRIMARY KEY (file, uploader, thread)) STRICT;
    CREATE TABLE read_marks (account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, thread TEXT NOT NULL,
      seen_us INTEGER NOT NULL, moved_us INTEGER NOT NULL, PRIMARY KEY (account, thread)) STRICT`,
  ],
  buckets: {
    chat: {
      maxBytes: PART_MAX_BYTES,
      typeOf: storedFileType,
      mayPut: isOwnPath,
      maySee: seesChatFile,
    },
  },
  calls: {
    /** Lines of one thread. In a crew's anybody aboard brings those of the others. */
    chat_put: call({ p_msgs: list(readLine, LINES_MAX) }, signedIn, ({ p_msgs }, asked) => {
      const stored: object[] = [];
      const retry: object[] = [];
      const refused: object[] = [];
      // A set, so a thread that gets fifty lines in one call has its readers told once, after the
      // loop.
      const told = new Set<string>();
      for (const line of p_msgs) {
        const { id } = line;
        const held = heldLine(asked, id);
        // A line already stored counts as success for whoever reads its thread, with the first
        // times and without a second insert. That makes it harmless to send again after a lost
        // answer.
        if (held && readsThread({ p_thread: held.thread }, asked)) {
          stored.push({ id, ...timesOf(held) });
          continue;
        }
        // An id held in a thread that the asker cannot read gets the ordinary reasons first, then
        // "not_sent". It must not reach the store, where the primary key would fail.
        const why = whyNot(asked, line) ?? (held ? "not_sent" : null);
        // "retry" means that the line may be taken later, so the caller should keep it. Other
        // codes are final and are returned with the id.
        if (why === "retry") retry.push({ id });
        else if (why !== null) refused.push({ id, code: why });
        else {
          stored.push({ id, ...timesOf(store(asked, line)) });
          told.add(line.thread);
        }
      }
      for (const to of told) tellReaders(asked, to);
      return { stored, retry, refused };
    }),
    chat_send: call(
      { p_id: uuid, p_to: uuid, p_body: text(READ_MAX, 0), p_sent_at: time },
      signedIn,
      ({ p_id: id, p_to, p_body: body, p_sent_at: sent_at }, asked) => {
        const { me } = asked;
        const held = heldLine(asked, id);
        // Only the writer's own line counts as a repeat here. An id held by anybody else ends as
        // "not_sent", and nothing is said about its thread.
        if (held?.sender === me) return { stored: timesOf(held), left: leftFor(asked, p_to) };
        const code = held ? "not_sent" : isLength(body) ? whyNotTo(asked, p_to) : "length";
        if (code !== null) return { refused: { code }, left: leftFor(asked, p_to) };
        // Sorting the two ids gives both persons the same thread, whoever writes first.
        const to = `d:${[me, p_to].sort().join(":")}`;
        const line = store(asked, { id, thread: to, sender: me, body, sent_at });
        tellReaders(asked, to);
        // Counted after the line is stored, so the first line to a stranger answers 2 and not 3.
        return { stored: timesOf(line), left: leftFor(asked, p_to) };
      },
    ),
    chat_left: call({ p_to: uuid }, signedIn, ({ p_to }, asked) => ({ left: leftFor(asked, p_to) })),
    /** The mark goes forward alone. */
    chat_read: call({ p_thread: thread, p_ids: list(uuid, 2000) }, readsThread, ({ p_thread, p_ids }, asked) => {
      const { db, me, nowMs } = asked;
      // Ids from other threads or of unseen messages are ignored. If none remains, max gives null
      // and the mark stays where it is.
      const { us } = db.get<{ us: number | null }>(
        `SELECT max(created_us) AS us FROM messages
        WHERE thread = :p_thread AND id IN (SELECT value FROM json_each(:ids)) AND ${MESSAGES_OF_SEEN}`,
        { me, p_thread, ids: JSON.stringify(p_ids) },
      ) ?? { us: null };
      if (us !== null) {
        // The WHERE of the conflict lets the mark only grow. With a mark at 500, a call that finds
        // 400 changes no row, so nothing is told and the answer is still 500.
        const moved = db.run(
          `INSERT INTO read_marks VALUES (:me, :p_thread, :us, :moved)
          ON CONFLICT DO UPDATE SET seen_us = excluded.seen_us, moved_us = excluded.moved_us
          WHERE excluded.seen_us > seen_us`,
          { me, p_thread, us, moved: nextStampUs(db, nowMs) },
        );
        if (moved > 0) asked.tell(`inbox-${me}`, "chat", {});
      }
      // Read back and not taken from the value above, because the stored mark may be further on.
      // It is null when nothing was ever read.
      const mark = db.get<{ seen_us: number }>(
        "SELECT seen_us FROM read_marks WHERE account = :me AND thread = :p_thread",
        { me, p_thread },
      );
      return { seen_to: mark ? stampText(mark.seen_us) : null };
    }),
    chat_since: call(
      { p_after: time, p_after_id: optional(uuid), p_n: count },
      signedIn,
      ({ p_after, p_after_id, p_n: n }, { db, me }) => {
        const values = { me, after: stampOf(p_after), id: p_after_id ?? NO_ID, n };
        // Compares with >=, so a mark moved exactly at the cursor comes again and is not lost.
        // Repeating a mark does no harm, as it replaces the same value.
        const reads = db.all<{ thread: string; seen_us: number }>(
          `SELECT thread, seen_us FROM read_marks WHERE account = :me AND moved_us >= :after
          ORDER BY moved_us DESC LIMIT ${MARKS_MAX}`,
          values,
        );
        // Time and id are compared as a pair and ordered the same way. If two lines share a stamp
        // and a page ends between them, the next page starts with the second one.
        const lines = db.all<StoredLine>(
          `SELECT * FROM messages WHERE (created_us, id) > (:after, :id) AND ${MY_MESSAGES}
          ORDER BY created_us, id LIMIT :n`,
          values,
        );
        return {
          reads: reads.map((mark) => ({ thread: mark.thread, seen_to: stampText(mark.seen_us) })),
          messages: lines.map(shown),
        };
      },
    ),
    /** The newest message of each thread. */
    chat_threads: call(
      { p_before: optional(time), p_before_id: optional(uuid), p_n: count },
      signedIn,
      ({ p_before, p_before_id, p_n: n }, { db, me }) =>
        db
          .all<StoredLine>(
            `SELECT * FROM (SELECT *, row_number() OVER (PARTITION BY thread ORDER BY sent_ms DESC, id DESC) AS place
              FROM messages WHERE ${MY_MESSAGES})
            WHERE place = 1 AND (:before IS NULL OR (sent_ms, id) < (:before, :id)) ORDER BY sent_ms DESC, id DESC LIMIT :n`,
            { me, before: p_before === null ? null : Date.parse(p_before), id: p_before_id ?? NO_ID, n },
          )
          .map(shown),
    ),
    chat_history: call(
      { p_thread: thread, p_before: time, p_n: count, p_before_id: optional(uuid) },
      readsThread,
      ({ p_thread, p_before, p_n: n, p_before_id }, { db, me }) =>
        db
          .all<StoredLine>(
            `SELECT * FROM messages WHERE thread = :p_thread AND (sent_ms, id) < (:before, :id) AND ${MESSAGES_OF_SEEN}
            ORDER BY sent_ms DESC, id DESC LIMIT :n`,
            { me, p_thread, before: Date.parse(p_before), id: p_before_id ?? NO_ID, n },
          )
          .map(shown),
    ),
  },
};
