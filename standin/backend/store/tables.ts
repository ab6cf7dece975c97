// Tables that clients read and write by rows. Each names its columns, and by a rule who sees and who changes its rows.

import { isRecord, type JsonRecord, parseJson } from "../../../src/json.ts";
import { type Reader, record } from "../arguments.ts";
import type { Asked } from "../asked.ts";
import { tellDelta } from "../deltas.ts";
import { badRequest, notAllowed, notThere, type Refusal } from "../refusal.ts";
import type { SqlValue, SqlValues } from "./database.ts";

export type ColumnKind = "text" | "number" | "flag" | "json" | "bytes";

export interface ServedTable {
  /** Only these are seen, whatever else the database keeps in its table of this name. */
  readonly columns: Readonly<Record<string, ColumnKind>>;
  /** Which rows the caller sees: a condition of `rights.ts`. */
  readonly sees: string;
  /**
   * What of a column the caller sees, where that is not all of it. Rows are neither chosen nor ordered by such a one: that
   * would tell the rest.
   */
  readonly shown?: Readonly<Record<string, (row: JsonRecord, asked: Asked) => unknown>>;
  /** Takes what was sent, one row or a list. */
  readonly insert?: (given: unknown, asked: Asked) => unknown;
  readonly change?: {
    readonly may: string;
    readonly columns: Readonly<Record<string, Reader<SqlValue>>>;
    /** The caller's other devices hear of it. */
    readonly isTold?: boolean;
  };
  /** Which rows the caller may remove. */
  readonly remove?: string;
  /** Of an insert, when it may be larger than usual. */
  readonly bodyMaxBytes?: number;
}

const ROWS_MAX = 1000;
const CONDITIONS_MAX = 20;
const OPERATORS = new Map([
  ["eq", "IS"],
  ["gt", ">"],
  ["gte", ">="],
  ["lt", "<"],
  ["lte", "<="],
]);

/** `query`: the JSON text that says which rows and columns. */
export function readRows(name: string, table: ServedTable, query: string | null, asked: Asked): JsonRecord[] {
  const { db, me } = asked;
  const { columns, where, order, limit, values } = parseQuery(query, table);
  const rows = db.all<Record<string, SqlValue>>(
    `SELECT ${columns.map(quoted).join(", ") || "NULL"} FROM ${quoted(name)}
    WHERE ${where} AND (${table.sees}) ${order} LIMIT ${limit}`,
    { ...values, me },
  );
  return rows
    .map((row) => Object.fromEntries(columns.map((name) => [name, shown(row[name] ?? null, table.columns[name])])))
    .map((row) => {
      const parts = columns.flatMap((name) => {
        const part = shownPart(table, name);
        return part ? [[name, part(row, asked)]] : [];
      });
      return { ...row, ...Object.fromEntries(parts) };
    });
}

/** Rows that are not the caller's stay as they are, and that is refused. */
export function changeRows(
  name: string,
  table: ServedTable,
  query: string | null,
  changes: unknown,
  asked: Asked,
): void {
  if (!table.change) throw notThere(`Changing table ${name}`);
  if (!isRecord(changes)) throw badRequest("The changes are no record");
  const { may, columns } = table.change;
  const next = Object.entries(changes).map(([column, given]): [string, SqlValue] => {
    const read = Object.hasOwn(columns, column) ? columns[column] : undefined;
    if (!read) throw noColumn(column);
    return [column, read(given, column)];
  });
  const { where, values } = parseQuery(query, table);
  const rows = `${where} AND (${table.sees})`;
  mustOwnAll(name, rows, may, { ...values, me: asked.me }, asked);
  if (next.length === 0) return;
  const set = next.map(([column], i) => `${quoted(column)} = :set${i}`).join(", ");
  const given = Object.fromEntries(next.map(([, value], i) => [`set${i}`, value]));
  asked.db.run(`UPDATE ${quoted(name)} SET ${set} WHERE ${rows}`, { ...values, ...given, me: asked.me });
  if (table.change.isTold) tellDelta(asked, asked.me, { family: "records", stream: name, data: null });
}

/** An insert of one row of the caller's own, with the columns that clients may send. */
export const insertOwn =
  (name: string, columns: Readonly<Record<string, Reader<SqlValue>>>): NonNullable<ServedTable["insert"]> =>
  (given, { db, me }) => {
    if (!isRecord(given)) throw badRequest("The row is no record");
    const unknown = Object.keys(given).find((column) => column !== "user_id" && !Object.hasOwn(columns, column));
    if (unknown !== undefined) throw noColumn(unknown);
    if ((given.user_id ?? me) !== me) throw notAllowed();
    const row = { ...record(columns)(given, ""), user_id: me };
    const names = Object.keys(row);
    db.run(
      `INSERT INTO ${quoted(name)} (${names.map(quoted).join(", ")}) VALUES (${names.map((one) => `:${one}`).join(", ")})`,
      row,
    );
  };

export function removeRows(name: string, table: ServedTable, query: string | null, { db, me }: Asked): void {
  if (!table.remove) throw notThere(`Removing from table ${name}`);
  const { where, values } = parseQuery(query, table);
  db.run(`DELETE FROM ${quoted(name)} WHERE ${where} AND (${table.remove})`, { ...values, me });
}

function mustOwnAll(name: string, rows: string, may: string, values: SqlValues, { db }: Asked): void {
  const count = `SELECT count(*) AS n, count(*) FILTER (WHERE ${may}) AS own FROM ${quoted(name)} WHERE ${rows}`;
  const { n, own } = db.get<{ n: number; own: number }>(count, values) ?? { n: 0, own: 0 };
  if (n === 0 || own < n) throw notAllowed();
}

const shownPart = ({ shown: parts }: ServedTable, column: string) =>
  parts && Object.hasOwn(parts, column) ? parts[column] : undefined;

const quoted = (name: string): string => `"${name}"`;
export const noColumn = (name: string): Refusal => badRequest(`column ${name} does not exist`, "42703");

function shown(value: SqlValue, kind: ColumnKind | undefined): unknown {
  if (value === null) return null;
  if (kind === "flag") return value === 1;
  if (kind === "json") return parseJson(String(value)) ?? null;
  if (kind === "bytes") return `\\x${Buffer.from(value as Uint8Array).toString("hex")}`;
  return value;
}

interface Query {
  readonly columns: readonly string[];
  /** For the statement. Whatever came from outside is in `values`, or is a column's name. */
  readonly where: string;
  readonly order: string;
  readonly limit: number;
  readonly values: SqlValues;
}

function parseQuery(text: string | null, table: ServedTable): Query {
  const query = parseJson(text);
  if (!isRecord(query)) throw badRequest("The query is no JSON record");
  const column = (name: unknown): string => {
    if (typeof name !== "string" || !Object.hasOwn(table.columns, name)) throw noColumn(String(name));
    return name;
  };
  const whole = (name: unknown): string => {
    if (shownPart(table, column(name))) throw badRequest(`column ${name} chooses no rows`);
    return column(name);
  };
  const values: Record<string, SqlValue> = {};
  const bound = (value: SqlValue): string => {
    const name = `value${Object.keys(values).length}`;
    values[name] = value;
    return `:${name}`;
  };
  const condition = (entry: unknown): string => {
    const [name, word, wanted] = shortList(entry);
    const left = quoted(whole(name));
    if (word === "in")
      return `${left} IN (SELECT value FROM json_each(${bound(JSON.stringify(shortList(wanted, ROWS_MAX)))}))`;
    const operator = OPERATORS.get(String(word));
    if (!operator) throw badRequest(`Unknown operator ${String(word)}`);
    return `${left} ${operator} ${bound(plain(wanted))}`;
  };
  const all = (entries: unknown): string => ["TRUE", ...shortList(entries).map(condition)].join(" AND ");
  const any = shortList(query.any).map((entries) => `(${all(entries)})`);
  const order = shortList(query.order).map((entry) => {
    const [name, direction] = shortList(entry);
    return `${quoted(whole(name))} ${direction === "desc" ? "DESC" : "ASC"}`;
  });
  // Rows of the same moment follow the order, too: a thread that is read backwards would turn them round.
  const stored = order.at(-1)?.endsWith("DESC") ? "rowid DESC" : "rowid";
  const limit = Number(query.limit ?? ROWS_MAX);
  return {
    columns: shortList(query.columns, 100).map(column),
    where: `${all(query.where)} AND ${any.length > 0 ? `(${any.join(" OR ")})` : "TRUE"}`,
    order: `ORDER BY ${[...order, stored].join(", ")}`,
    limit: Number.isSafeInteger(limit) && limit >= 0 ? Math.min(limit, ROWS_MAX) : ROWS_MAX,
    values,
  };
}

function shortList(value: unknown, max = CONDITIONS_MAX): readonly unknown[] {
  if (value === undefined) return [];
  if (!Array.isArray(value) || value.length > max) throw badRequest(`A list of at most ${max} was expected`);
  return value;
}

function plain(value: unknown): SqlValue {
  if (value === null || ["string", "number", "boolean"].includes(typeof value)) return value as SqlValue;
  throw badRequest("A text, a number or a flag was expected");
}
