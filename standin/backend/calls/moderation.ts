// Reports about what people wrote and showed. Three accounts hide it until somebody decides.
import { oneOf, optional, text } from "../arguments.ts";
import type { Asked } from "../asked.ts";
import { countOne } from "../limits.ts";
import { notThere } from "../refusal.ts";
import { signedIn } from "../rights.ts";
import { call, type Subject } from "../subject.ts";
import { placeChanged } from "./places/publishedPlaces.ts";

const HIDDEN_FROM = 3;
const REPORTS_PER_DAY = 20;
const REASONS = ["spam", "harassment", "photo", "impersonation", "other"] as const;

/** What can be taken away, and the statement that does it. For people, boats and messages a report is only read. */
const REMOVE: ReadonlyMap<string, string> = new Map([
  ["place", "UPDATE places SET status = 'removed' WHERE id = :id"],
  ["review", "DELETE FROM place_reviews WHERE id = :id"],
  ["photo", "DELETE FROM photos WHERE id = :id"],
  ["post", "DELETE FROM map_posts WHERE id = :id"],
  ["log", "DELETE FROM log_entries WHERE id = :id"],
]);
const KINDS = ["place", "review", "photo", "post", "log", "message", "person", "boat"] as const;

/** The place's file on the chart may hold it. */
function publishAnew(asked: Asked<string | null>, kind: string, id: string): void {
  // Only a review or a photo needs a lookup. A post, log, message, person or boat has no table
  // here and so no place, and placeChanged is not called. The table name comes from this fixed
  // pair, not from the report.
  const table = { review: "place_reviews", photo: "photos" }[kind];
  const found =
    table === undefined
      ? undefined
      : asked.db.get<{ place: string | null }>(`SELECT place FROM ${table} WHERE id = :id`, { id });
  const place = kind === "place" ? id : found?.place;
  if (place) placeChanged(asked, place);
}

/**
 * Settles everything reported about one thing, whichever of its reports is named. Both outcomes
 * share the clearing; only then is the answer chosen.
 */
function decide(number: string | undefined, isRemoved: boolean, asked: Asked<null>): string {
  const { db } = asked;
  const report = db.get<{ kind: string; id: string }>("SELECT kind, id FROM content_reports WHERE number = :number", {
    number: Number(number),
  });
  if (!report) throw notThere(`Report ${number}`);
  const { kind, id } = report;
  // Has to run before the removal below: the place of a review or photo is read from its own row,
  // which would be gone by then.
  publishAnew(asked, kind, id);
  db.run("DELETE FROM hidden WHERE kind = :kind AND id = :id", { kind, id });
  // If reports 4, 7 and 9 are about the same photo, deciding 7 clears all three, and 9 is no
  // longer found. A thing that stays needs three new reports before it is hidden again.
  db.run("DELETE FROM content_reports WHERE kind = :kind AND id = :id", { kind, id });
  const remove = REMOVE.get(kind);
  if (!isRemoved) return `The ${kind} stays.`;
  if (!remove) return `A ${kind} cannot be removed from here.`;
  db.run(remove, { id });
  return `The ${kind} is removed.`;
}

export const moderation: Subject = {
  schema: [
    `CREATE TABLE content_reports (number INTEGER PRIMARY KEY AUTOINCREMENT,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, kind TEXT NOT NULL, id TEXT NOT NULL,
      reason TEXT NOT NULL, note TEXT, at INTEGER NOT NULL, UNIQUE (kind, id, account)) STRICT;
    CREATE TABLE hidden (kind TEXT NOT NULL, id TEXT NOT NULL, PRIMARY KEY (kind, id)) STRICT`,
  ],
  calls: {
    report_content: call(
      { p_kind: oneOf(...KINDS), p_id: text(100), p_reason: oneOf(...REASONS), p_note: optional(text(600, 0)) },
      signedIn,
      ({ p_kind, p_id, p_reason, p_note }, asked) => {
        const { db, me, nowMs } = asked;
        countOne(asked, "content report", { perDay: REPORTS_PER_DAY });
        // A second report by the same account meets UNIQUE (kind, id, account) and rewrites reason
        // and note, while number and time stay. An account thus has at most one row per thing,
        // which makes the count below a count of accounts.
        db.run(
          `INSERT INTO content_reports (account, kind, id, reason, note, at)
          VALUES (:me, :p_kind, :p_id, :p_reason, :p_note, :nowMs)
          ON CONFLICT DO UPDATE SET reason = excluded.reason, note = excluded.note`,
          { me, p_kind, p_id, p_reason, p_note, nowMs },
        );
        // With two reports HAVING lets no row through. The third inserts one; a fourth meets the
        // existing key, is ignored and gives 0. So the place is published anew when the thing
        // becomes hidden, not on each later report.
        const hidden = db.run(
          `INSERT OR IGNORE INTO hidden SELECT kind, id FROM content_reports WHERE kind = :p_kind AND id = :p_id
          GROUP BY kind, id HAVING count(*) >= ${HIDDEN_FROM}`,
          { p_kind, p_id },
        );
        if (hidden > 0) publishAnew(asked, p_kind, p_id);
      },
    ),
  },
  commands: {
    reports: {
      usage: "reports",
      does: "list what people reported about one another",
      // The joined name is that of the account that reported. Without rows the join gives an empty
      // string, which is falsy and leads to the fixed answer.
      run: (_, { db }) =>
        db
          .all<Record<"number" | "kind" | "id" | "reason" | "note" | "name", string | null>>(
            `SELECT number, kind, content_reports.id, reason, note, display_name AS name FROM content_reports
            JOIN profiles ON profiles.id = account ORDER BY number`,
          )
          .map(
            ({ number, kind, id, reason, note, name }) =>
              `${number}  ${kind} ${id}: ${reason}, says ${name}. ${note ?? ""}`,
          )
          .join("\n") || "No reports.",
    },
    keep: {
      usage: "keep NUMBER",
      does: "let what was reported stay",
      run: ([number], asked) => decide(number, false, asked),
    },
    remove: {
      usage: "remove NUMBER",
      does: "take away what was reported",
      run: ([number], asked) => decide(number, true, asked),
    },
  },
};
