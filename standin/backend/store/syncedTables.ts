// Tables that an account's devices keep the same: each pushes what changed there and pulls what changed elsewhere.
import { isRecord, type JsonRecord } from "../../../src/json.ts";
import type { Asked } from "../asked.ts";
import { tellDelta } from "../deltas.ts";
import { badRequest, notAllowed } from "../refusal.ts";
import { OWN_ROWS } from "../rights.ts";
import type { Database, SqlValue } from "./database.ts";
import { nextStampUs, stampText } from "./stamps.ts";
import { type ColumnKind, noColumn, readRows, type ServedTable } from "./tables.ts";

/** Times travel as ISO texts, such as "2024-05-01T12:00:00.000Z". */
export type SyncedColumns = Readonly<Record<string, "text" | "number" | "flag" | "time" | "json">>;

/**
 * Must stay within the 1000 that readRows takes in an "in" list and returns at most, as an insert
 * reads back the rows it was sent.
 */
const ROWS_MAX = 500;
const ID_MAX = 100;
/** What each of them has beside its own columns. `id` is one account's: another may have the same. */
const COMMON = { created_at: "time", updated_at: "time", deleted: "flag" } as const satisfies SyncedColumns;
/**
 * The table is STRICT, where ANY keeps whole numbers and fractions as they were given.
 */
const SQL_TYPES = { text: "TEXT", number: "ANY", flag: "INTEGER", time: "TEXT", json: "TEXT" } as const;

/** Makes the table, or gives it the columns that are new. */
export function makeSyncedTable(db: Database, name: string, columns: SyncedColumns): void {
  // Table, index and columns come together or not at all. A repeated run changes nothing that is
  // already there. Names cannot be bound as parameters, so they enter the statements as they are
  // and must hold no quotes.
  db.transact(() => {
    db.run(`CREATE TABLE IF NOT EXISTS "${name}" (
      user_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, id TEXT NOT NULL, created_at TEXT,
      updated_at TEXT NOT NULL, deleted INTEGER NOT NULL DEFAULT FALSE, server_updated_at TEXT NOT NULL, PRIMARY KEY (user_id, id)) STRICT`);
    // Serves reading one account's rows from a given stamp on, ordered by stamp and then id.
    db.run(`CREATE INDEX IF NOT EXISTS "${name}_changes" ON "${name}" (user_id, server_updated_at, id)`);
    const there = db.all<{ name: string }>(`SELECT name FROM pragma_table_info('${name}')`).map((row) => row.name);
    for (const [column, kind] of Object.entries(columns)) {
      // SQLite has no IF NOT EXISTS for a column, hence the look at those present. Rows from
      // before hold null in the new one.
      if (!there.includes(column)) db.run(`ALTER TABLE "${name}" ADD COLUMN "${column}" ${SQL_TYPES[kind]}`);
    }
  });
}

export function syncedTable(name: string, own: SyncedColumns): ServedTable {
  // Readable, but not free to set: writeSyncedRow takes user_id and id apart, and refuses a sent
  // server_updated_at as an unknown column.
  const columns: Record<string, ColumnKind> = { user_id: "text", id: "text", server_updated_at: "text" };
  for (const [column, kind] of Object.entries({ ...COMMON, ...own })) columns[column] = kind === "time" ? "text" : kind;
  const table: ServedTable = {
    columns,
    sees: OWN_ROWS,
    insert(given, asked) {
      const rows = Array.isArray(given) ? given : [given];
      if (rows.length > ROWS_MAX || !rows.every(isRecord)) throw badRequest(`At most ${ROWS_MAX} rows`);
      // The filter does the writing, row by row, and keeps those that were newer than what was
      // held.
      const written = rows.filter((row) => writeSyncedRow(name, own, row, asked));
      // Sending the same rows again writes nothing and so tells nobody.
      if (written.length > 0) tellDelta(asked, asked.me, { family: "records", stream: name, data: null });
      // Reads back every row sent, not just those written, so a device whose version lost gets the
      // one that stands.
      const where = [["id", "in", rows.map(({ id }) => id)]];
      return readRows(name, table, JSON.stringify({ columns: Object.keys(columns), where }), asked);
    },
  };
  return table;
}

/** Of each row the newer version stands; of two of one time the first that came. Answers whether it is this one. */
function writeSyncedRow(name: string, own: SyncedColumns, row: JsonRecord, { db, me, nowMs }: Asked): boolean {
  const { id, user_id: user = me, ...rest } = row;
  if (user !== me) throw notAllowed();
  if (typeof id !== "string" || id === "" || id.length > ID_MAX) throw badRequest("A row has no id", "23502");
  const kinds: SyncedColumns = { ...COMMON, ...own };
  const values: Record<string, SqlValue> = {};
  for (const [column, given] of Object.entries(rest)) {
    // hasOwn keeps inherited names such as "constructor" from passing as columns.
    const kind = Object.hasOwn(kinds, column) ? kinds[column] : undefined;
    if (!kind) throw noColumn(column);
    values[column] = kept(given, kind, column);
  }
  // Catches a null too, which kept lets through for each kind.
  if (typeof values.updated_at !== "string") throw badRequest("A row has no updated_at", "23502");
  const held = db.get<{ updated_at: string }>(`SELECT updated_at FROM "${name}" WHERE user_id = :me AND id = :id`, {
    me,
    id,
  });
  // Texts compare as times because kept gives them one form: with "…01.500Z" held, "…02.000Z" is
  // written and "…01.000Z" is not.
  if (held && held.updated_at >= values.updated_at) return false;
  // Only a written row gets a new stamp; one that lost leaves the held row's stamp alone.
  const all = { ...values, user_id: me, id, server_updated_at: stampText(nextStampUs(db, nowMs)) };
  const columns = Object.keys(all);
  // Only the columns sent are set, so on a conflict the others keep their values.
  db.run(
    `INSERT INTO "${name}" (${columns.map((column) => `"${column}"`).join(", ")})
    VALUES (${columns.map((column) => `:${column}`).join(", ")})
    ON CONFLICT DO UPDATE SET ${columns.map((column) => `"${column}" = excluded."${column}"`).join(", ")}`,
    all,
  );
  return true;
}

function kept(given: unknown, kind: SyncedColumns[string], column: string): SqlValue {
  if (given === null || given === undefined) return null;
  if (kind === "json") return JSON.stringify(given);
  // "2024-05-01T14:00:00+02:00" is kept as "2024-05-01T12:00:00.000Z". Without this one form,
  // comparing updated_at as text would go wrong.
  if (kind === "time" && typeof given === "string" && !Number.isNaN(Date.parse(given)))
    return new Date(given).toISOString();
  // No typeof gives "", so a time that could not be parsed above is refused here.
  const isRight = typeof given === { text: "string", number: "number", flag: "boolean", time: "" }[kind];
  if (!isRight) throw badRequest(`${column}: expected a ${kind}${kind === "time" ? " as ISO text" : ""}`);
  return given as SqlValue;
}
