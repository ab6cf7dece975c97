// Synced records of one kind on this device, with the marks of their sync, changed together or not at all.
import type { SyncedRecord } from "../../src/sync/recordMerge.ts";
import { inTransaction, openVersionedDb, STRICT_DURABILITY, type Upgrade } from "../database.ts";

const RECORDS = "records";

export interface RecordUpdate<Row, Result> {
  readonly put?: readonly Row[];
  readonly drop?: readonly string[];
  readonly meta?: Readonly<Record<string, string>>;
  readonly result: Result;
}

export interface SyncedRecordStore<Row extends SyncedRecord> {
  /**
   * Reads everything, and writes what `change` answers, in one transaction. A throw takes all of it back. `unreadable`: how
   * many stored records are none any more.
   */
  transact<Result>(
    change: (
      records: ReadonlyMap<string, Row>,
      meta: ReadonlyMap<string, string>,
      unreadable?: number,
    ) => RecordUpdate<Row, Result>,
  ): Promise<Result>;
}

export interface SyncedRecordOptions<Row> {
  readonly database: string;
  readonly version: number;
  readonly store?: string;
  /** Nothing for what is no such record. */
  readonly normalize: (stored: unknown) => Row | undefined;
  /** Further steps of the caller's own. */
  readonly upgrade?: Upgrade<unknown>;
}

export function openSyncedRecordDb<Row extends SyncedRecord>({
  database: name,
  version,
  store = RECORDS,
  normalize,
  upgrade,
}: SyncedRecordOptions<Row>): SyncedRecordStore<Row> {
  const open = openVersionedDb(
    name,
    version,
    (database, transaction, oldVersion) => {
      if (!database.objectStoreNames.contains(store)) {
        const records = database.createObjectStore(store, { keyPath: "id" });
        records.createIndex("createdAt", "createdAt");
        records.createIndex("updatedAt", "updatedAt");
      }
      if (!database.objectStoreNames.contains("meta")) database.createObjectStore("meta", { keyPath: "key" });
      return upgrade?.(database, transaction, oldVersion);
    },
    { failed: `${name} failed to open` },
  );
  return {
    transact: async (change) => {
      const transaction = (await open()).transaction([store, "meta"], "readwrite", STRICT_DURABILITY);
      const [records, metas] = [transaction.objectStore(store), transaction.objectStore("meta")];
      let thrown: { readonly error: unknown } | undefined;
      const work = async () => {
        const [rows, marks] = await Promise.all([records.getAll(), metas.getAll()]);
        const held = new Map(rows.flatMap((row) => normalize(row) ?? []).map((row) => [row.id, row]));
        let update: ReturnType<typeof change>;
        try {
          update = change(held, new Map(marks.flatMap(markOf)), rows.length - held.size);
        } catch (error) {
          thrown = { error };
          throw error;
        }
        const { put = [], drop = [], meta = {}, result } = update;
        // A row that cannot be stored throws at once: the others' failures must be waited for too.
        await Promise.all([
          ...drop.map((id) => records.delete(id)),
          ...put.map(async (row) => records.put(row)),
          ...Object.entries(meta).map(([key, value]) => metas.put({ key, value })),
        ]);
        return result;
      };
      try {
        return await inTransaction(transaction, work);
      } catch (cause) {
        if (thrown) throw thrown.error;
        throw new Error(`${name} transaction ${transaction.error ? "failed" : "aborted"}`, { cause });
      }
    },
  };
}

function markOf(mark: unknown): [key: string, value: string][] {
  const { key, value } = (mark ?? {}) as { readonly key?: unknown; readonly value?: unknown };
  return typeof key === "string" && typeof value === "string" ? [[key, value]] : [];
}
