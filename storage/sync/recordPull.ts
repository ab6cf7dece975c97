// Reads what changed in an account's table, one page at a time.
import { isRecord } from "../../src/json.ts";
import type { SyncedRecord } from "../../src/sync/recordMerge.ts";

export const PULL_PAGE = 500;

export interface SyncAnswer {
  readonly data: unknown;
  readonly error: { readonly status: number; readonly code?: string | null } | null;
}

type Condition = readonly [column: string, is: "eq" | "in" | "gt" | "gte", value: unknown];

/** The page's backend client, as far as synced tables need it. */
export interface SyncBackend {
  select(
    table: string,
    selection: {
      readonly columns: readonly string[];
      readonly where: readonly Condition[];
      readonly order?: readonly (readonly [column: string, direction: "asc"])[];
      readonly limit?: number;
    },
  ): Promise<SyncAnswer>;
  /** Of each row the newer version stands; the answer tells which. */
  insert(table: string, rows: readonly object[]): Promise<SyncAnswer>;
}

export interface RecordTable<Row extends SyncedRecord> {
  readonly table: string;
  /** "id" and "server_updated_at" among them. */
  readonly columns: readonly string[];
  /** Nothing for a row that this build cannot read. */
  readonly fromRow: (row: unknown) => Row | undefined;
}

export class SyncError extends Error {
  override readonly name = "SyncError";
  readonly stage: string;
  readonly status: number;
  readonly code: string | null;

  constructor(stage: string, status: number, code?: string | null) {
    super(`sync ${stage}: ${code ?? status}`);
    this.stage = stage;
    this.status = status;
    this.code = code ?? null;
  }
}

/** What stands there, in a list. An answer without one tells nothing: taken for none, it would pass for a sync. */
export function answeredRows({ data, error }: SyncAnswer, stage: string): readonly unknown[] {
  if (error) throw new SyncError(stage, error.status, error.code);
  if (!Array.isArray(data)) throw new SyncError(stage, 200, "no rows");
  return data;
}

/** How far a table was read. With `afterId` only the rest of that time's rows count, with `beyond` only later ones. */
export interface PullMark {
  readonly at: string;
  readonly afterId?: string;
  readonly beyond?: boolean;
}

export interface PulledPage<Row> {
  readonly rows: readonly Row[];
  readonly count: number;
  /** The last row's "server_updated_at". */
  readonly last: string | null;
  /** Where to go on; nothing when that was all. */
  readonly next: PullMark | null;
}

export async function pullPage<Row extends SyncedRecord>(
  { table, columns, fromRow }: RecordTable<Row>,
  client: SyncBackend,
  user: string,
  since: PullMark | null,
  limit = PULL_PAGE,
): Promise<PulledPage<Row>> {
  const where: Condition[] = [["user_id", "eq", user]];
  if (since) where.push(["server_updated_at", since.beyond ? "gt" : since.afterId ? "eq" : "gte", since.at]);
  if (since?.afterId) where.push(["id", "gt", since.afterId]);
  const order = [["server_updated_at", "asc"] as const, ["id", "asc"] as const];
  const given = answeredRows(await client.select(table, { columns, where, order, limit }), "pull");
  const end = given.at(-1);
  const last = isRecord(end) && typeof end.server_updated_at === "string" ? end.server_updated_at : null;
  const lastId = isRecord(end) && typeof end.id === "string" ? end.id : undefined;
  return {
    rows: given.flatMap((row) => fromRow(row) ?? []),
    count: given.length,
    last,
    next: nextMark(since, given.length === limit, last, lastId),
  };
}

/** One statement may stamp more rows with one time than a page holds: those are then read on by their ids. */
function nextMark(since: PullMark | null, isFull: boolean, last: string | null, lastId?: string): PullMark | null {
  if (since?.afterId && !isFull) return { at: since.at, beyond: true };
  if (!isFull || last === null) return null;
  return last === since?.at && lastId !== undefined ? { at: last, afterId: lastId } : { at: last };
}
