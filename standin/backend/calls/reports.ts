// Problem reports, the team's answers to them, and the diaries of devices that crashed.
import { randomUUID } from "node:crypto";
import { asText, recordOf } from "../../../src/json.ts";
import { jsonText, oneOf, optional, text, time, uuid } from "../arguments.ts";
import { badRequest, notThere } from "../refusal.ts";
import { isOwnPath, OWN_ROWS, signedIn } from "../rights.ts";
import { insertOwn } from "../store/tables.ts";
import { call, type Subject } from "../subject.ts";

const MIB = 1024 * 1024;
/**
 * Bounds the request as a whole. The long fields have the same limit one by one, so a screenshot
 * and a log that are each allowed can still be too much together.
 */
const REPORT_MAX_BYTES = 8 * MIB;
const LISTED_MAX = 20;
/**
 * The column itself takes any text, so this set is what keeps the `problem` command to known
 * words. "new" is also the column's default.
 */
const STATUSES = new Set(["new", "seen", "fixing", "wontfix", "fixed"]);

/**
 * A device can write as "reporter" and nothing else. Messages from "team" come from the `answer`
 * command, so nobody can put words in the team's mouth through the table.
 */
const insertMessage = insertOwn("problem_report_messages", {
  id: uuid,
  report_id: uuid,
  author: oneOf("reporter"),
  body: text(20_000, 0),
  media: optional(jsonText(100_000)),
});

/**
 * `number` is an INTEGER PRIMARY KEY, which SQLite fills in by itself: the commands use this short
 * number, while devices know a report by its `id`. Context, screenshot and logs are stored but are
 * not among the columns that can be read back. Deleting an account takes its reports, messages and
 * diagnostics along.
 */
export const reports: Subject = {
  schema: [
    `CREATE TABLE problem_reports (number INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE,
      user_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, note TEXT NOT NULL, context TEXT NOT NULL,
      app_build TEXT, region_id TEXT, sent_at TEXT NOT NULL, screenshot_jpeg_b64 TEXT, process_exits TEXT,
      process_log TEXT, status TEXT NOT NULL DEFAULT 'new') STRICT;
    CREATE TABLE problem_report_messages (id TEXT PRIMARY KEY,
      user_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      report_id TEXT NOT NULL REFERENCES problem_reports (id) ON DELETE CASCADE, author TEXT NOT NULL,
      body TEXT NOT NULL, media TEXT, sent_at TEXT NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ'))) STRICT;
    CREATE TABLE device_diagnostics (user_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      device_id TEXT NOT NULL, "trigger" TEXT NOT NULL, app_build TEXT, platform TEXT, device_model TEXT,
      os_version TEXT, since TEXT, rows TEXT NOT NULL, exits TEXT NOT NULL) STRICT;
    CREATE TABLE diaries_wanted (account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE) STRICT`,
    "ALTER TABLE problem_reports ADD COLUMN fixed_in TEXT",
  ],
  tables: {
    problem_reports: {
      columns: {
        ...{ id: "text", user_id: "text", note: "text", app_build: "text", sent_at: "text", status: "text" },
        fixed_in: "text",
      },
      sees: OWN_ROWS,
      bodyMaxBytes: REPORT_MAX_BYTES,
      insert: insertOwn("problem_reports", {
        id: uuid,
        note: text(20_000, 0),
        context: text(REPORT_MAX_BYTES, 0),
        app_build: optional(text(200, 0)),
        region_id: optional(text(200, 0)),
        sent_at: time,
        screenshot_jpeg_b64: optional(text(REPORT_MAX_BYTES)),
        process_exits: optional(jsonText(MIB)),
        process_log: optional(jsonText(REPORT_MAX_BYTES)),
      }),
    },
    problem_report_messages: {
      columns: { id: "text", report_id: "text", author: "text", body: "text", media: "json", sent_at: "text" },
      // `user_id` is whose report it is, whoever wrote the message.
      sees: OWN_ROWS,
      insert(given, asked) {
        const { report_id: id } = recordOf(given);
        // The foreign key would be content with a report of anybody. This query adds that it
        // belongs to the account that asks. It runs on unchecked input, so the id is first turned
        // into text.
        const report = asked.db.get(`SELECT 1 FROM problem_reports WHERE id = :id AND ${OWN_ROWS}`, {
          ...{ id: asText(id), me: asked.me },
        });
        // An unknown report and one of somebody else get the same answer, which does not give away
        // that the id exists. 23503 is the code of PostgreSQL for a broken foreign key.
        if (!report) throw badRequest("No report of this account", "23503");
        // The fields are checked here, after the question of whose report it is.
        insertMessage(given, asked);
      },
    },
    device_diagnostics: {
      columns: { device_id: "text" },
      sees: OWN_ROWS,
      insert: insertOwn("device_diagnostics", {
        device_id: text(100),
        trigger: text(100),
        app_build: optional(text(200, 0)),
        platform: optional(text(100, 0)),
        device_model: optional(text(200, 0)),
        os_version: optional(text(100, 0)),
        since: optional(time),
        rows: jsonText(MIB),
        exits: jsonText(MIB),
      }),
    },
  },
  buckets: {
    // Parts of photos and videos: nothing that a browser would show by itself.
    "report-media": {
      maxBytes: MIB,
      typeOf: () => "application/octet-stream",
      mayPut: isOwnPath,
      maySee: isOwnPath,
    },
  },
  calls: {
    diary_wanted: call({}, signedIn, (_, { db, me }) => {
      // The row itself is the answer: there is no column to read, and without a row `get` gives
      // undefined.
      return db.get("SELECT 1 FROM diaries_wanted WHERE account = :me", { me }) !== undefined;
    }),
  },
  commands: {
    problems: {
      usage: "problems",
      does: "list the problem reports",
      // Newest first and at most 20. The join leaves out a report whose account has no profile.
      // With no rows the joined text is empty, and the sentence at the end takes its place.
      run: (_, { db }) =>
        db
          .all<{ number: number; note: string; name: string }>(
            `SELECT number, note, display_name AS name FROM problem_reports JOIN profiles ON profiles.id = user_id
            ORDER BY number DESC LIMIT ${LISTED_MAX}`,
          )
          .map(({ number, name, note }) => `${number}  ${name}: ${note}`)
          .join("\n") || "No problem reports.",
    },
    problem: {
      usage: "problem NUMBER new|seen|fixing|wontfix|fixed [BUILD]",
      does: "say how a problem report stands",
      // Checks the word before touching the table, so a typing error changes nothing.
      run([number = "", status = "", build], { db }) {
        if (!STATUSES.has(status)) throw badRequest(`A report is one of ${[...STATUSES].join(", ")}`);
        // Sets the build along with each status. "problem 3 fixed 120" stores 120, and a later
        // "problem 3 seen" without a build clears it again.
        const changed = db.run(
          "UPDATE problem_reports SET status = :status, fixed_in = :build WHERE number = :number",
          {
            ...{ status, build: build ?? null, number: Number(number) },
          },
        );
        // An UPDATE that finds no row is not an error in SQL; the number of changed rows is what
        // tells that the report does not exist.
        if (changed === 0) throw notThere(`Report ${number}`);
        return `Report ${number} is ${status}.`;
      },
    },
    answer: {
      usage: "answer NUMBER TEXT",
      does: "answer a problem report",
      // The words arrive split up and are joined with single spaces.
      run([number = "", ...words], { db }) {
        // Copies `user_id` from the report, because messages are shown by that column: with any
        // other value the reporter would not see the answer. An unknown number selects nothing, so
        // nothing is inserted and the count is 0. `sent_at` comes from the column's default.
        const added = db.run(
          `INSERT INTO problem_report_messages (id, user_id, report_id, author, body)
          SELECT :id, user_id, id, 'team', :body FROM problem_reports WHERE number = :number`,
          { id: randomUUID(), body: words.join(" "), number: Number(number) },
        );
        if (added === 0) throw notThere(`Report ${number}`);
        return "Answered.";
      },
    },
  },
};
