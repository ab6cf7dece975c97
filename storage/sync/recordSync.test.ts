/*
 * Runs RecordSync on made devices against one table in memory. Each device has its own record
 * store; a write there marks the record dirty and tells the sync, whose passes push to the table's
 * `insert` and pull through its `select`. A test starts the sync for a user, runs passes with
 * syncNow, and compares what the stores and the table hold in the end. Faults are made by setting
 * `isDown` or by putting another `insert` in place for a while.
 */
import "../../test/made/madeDatabases.ts";
import { afterEach, expect, test, vi } from "vitest";
import { isRecord } from "../../src/json.ts";
import type { SyncedRecord } from "../../src/sync/recordMerge.ts";
import type { SyncBackend } from "./recordPull.ts";
import { PULL_PAGE } from "./recordPull.ts";
import { type RecordKind, RecordSync } from "./recordSync.ts";
import { openSyncedRecordDb } from "./syncedRecordDb.ts";

interface Note extends SyncedRecord {
  readonly text: string;
}
type ServerRow = {
  id: string;
  text: string;
  updated_at: number;
  deleted: boolean;
  user_id: string;
  server_updated_at: string;
};

/**
 * The sync fields of a record as it comes from the server: nothing to send, and no owner or base
 * yet.
 */
const blank = { dirty: false, owner: null, base: null };
const KIND: RecordKind<Note> = {
  table: "notes",
  columns: ["id", "text", "updated_at", "deleted", "server_updated_at"],
  fromRow: (row) =>
    isRecord(row) && typeof row.text === "string"
      ? {
          ...blank,
          id: String(row.id),
          text: row.text,
          updatedAt: Number(row.updated_at),
          deleted: row.deleted === true,
        }
      : undefined,
  // Leaves out "server_updated_at": the table stamps that itself at each write.
  toRow: ({ id, text, updatedAt, deleted }, user_id) => ({ id, text, updated_at: updatedAt, deleted, user_id }),
  // Looks at the text alone, so versions that differ only in time count as the same.
  isSame: (a, b) => a.text === b.text,
};

/** A table as the backend keeps it: the newer version of a row stands, and each write gets a later stamp. */
class MadeTable implements SyncBackend {
  readonly rows = new Map<string, ServerRow>();
  isDown = false;
  /**
   * Stamps are compared as strings, which follows their number only while all have four digits.
   * The first one given is "1001", below the "2000" and "3000" that a test sets by hand.
   */
  stamp = 1000;

  select: SyncBackend["select"] = async (_, { where, order = [], limit = 9999 }) => {
    if (this.isDown) return { data: null, error: { status: 503 } };
    const passes = (row: ServerRow) =>
      where.every(([column, is, value]) => {
        // Filter and sort both compare as strings, so "n10" comes before "n2" in both. Reading on
        // by id relies on that: with two different orders, rows would be skipped.
        const held = String(row[column as keyof ServerRow]);
        if (is === "in") return (value as string[]).includes(held);
        if (is === "eq") return held === value;
        return is === "gt" ? held > String(value) : held >= String(value);
      });
    const found = [...this.rows.values()].filter(passes).sort((a, b) => {
      for (const [column] of order) {
        const [x, y] = [String(a[column as keyof ServerRow]), String(b[column as keyof ServerRow])];
        if (x !== y) return x < y ? -1 : 1;
      }
      return 0;
    });
    // Cut after sorting, so a full page holds the earliest rows and its last row is a valid place
    // to go on from.
    return { data: found.slice(0, limit), error: null };
  };

  insert: SyncBackend["insert"] = async (_, rows) => {
    if (this.isDown) return { data: null, error: { status: 503 } };
    const data = (rows as ServerRow[]).map((row) => {
      const held = this.rows.get(row.id);
      // With version 2 held, a push of version 1 changes nothing and is answered with the held
      // row. At equal times the later push stands.
      if (!held || row.updated_at >= held.updated_at) this.put(row);
      return this.rows.get(row.id);
    });
    return { data, error: null };
  };

  put(row: Omit<ServerRow, "server_updated_at">, stamp = String(++this.stamp)): void {
    this.rows.set(row.id, { ...row, server_updated_at: stamp });
  }
}

/**
 * Numbers the databases, so that no device finds the records of another.
 */
let devices = 0;
function madeDevice(client: SyncBackend, more: { online?: () => boolean; pushDelayMs?: number } = {}, kind = KIND) {
  devices += 1;
  const database = `notes-${devices}`;
  const store = openSyncedRecordDb<Note>({
    database,
    version: 1,
    // A row whose text is not a string counts as unreadable; the test of the damaged record builds
    // on this.
    normalize: (row) => (isRecord(row) && typeof row.text === "string" ? (row as unknown as Note) : undefined),
  });
  const sync = new RecordSync(kind, { store, client, pushDelayMs: 1, ...more });
  const all = () => store.transact((records) => ({ result: [...records.values()] }));
  // Tells the sync from within the transaction, so a write by itself leads to a push once the sync
  // runs.
  const write = (id: string, text: string, updatedAt: number, deleted = false) =>
    store.transact(() => ({
      put: [{ id, text, updatedAt, deleted, dirty: true, owner: null, base: null }],
      result: sync.changed(),
    }));
  return { database, store, sync, all, write };
}
const texts = (notes: readonly Note[]) => notes.map(({ text }) => text).sort();

afterEach(() => vi.restoreAllMocks());

test("two devices end with the same records, deletions too", async () => {
  const table = new MadeTable();
  const [a, b] = [madeDevice(table), madeDevice(table)];
  await a.write("1", "from a", 1);
  await b.write("2", "from b", 2);
  a.sync.start("me");
  await a.sync.syncNow();
  b.sync.start("me");
  await b.sync.syncNow();
  // The first pass of `a` ran before `b` had sent anything, so `a` needs another to get that
  // record.
  await a.sync.syncNow();
  expect([texts(await a.all()), texts(await b.all())]).toEqual([
    ["from a", "from b"],
    ["from a", "from b"],
  ]);
  expect((await a.all()).every(({ dirty, owner, base }) => !dirty && owner === "me" && base !== null)).toBe(true);

  // A deletion is written like any change, with a later time. No pass is asked for here: the short
  // push delay has to bring it out.
  await a.write("1", "", 5, true);
  await vi.waitFor(() => expect(table.rows.get("1")?.deleted).toBe(true));
  await b.sync.syncNow();
  // The deleted record is gone from both stores, while the table keeps its row, marked as deleted.
  expect([texts(await a.all()), texts(await b.all())]).toEqual([["from b"], ["from b"]]);
});

test("all that changed has gone out, also what came while a pass ran", async () => {
  const table = new MadeTable();
  // With a minute's delay the push timer cannot be what sends the late record; it has to be
  // sendAll.
  const { sync, write } = madeDevice(table, { pushDelayMs: 60_000 });
  sync.start("me");
  await sync.syncNow();
  // Not awaited, so that the write falls into the running pass.
  const running = sync.syncNow();
  await write("1", "late", 1);
  await Promise.all([running, sync.sendAll()]);
  expect([sync.status, table.rows.get("1")?.text]).toEqual(["synced", "late"]);
});

test("more rows of one time than a page holds all arrive, and what follows them", async () => {
  const table = new MadeTable();
  const row = (id: string) => ({ id, text: id, updated_at: 1, deleted: false, user_id: "me" });
  // 1007 rows of one time. Read from no mark, pullPage gives 500, the same 500 again from "2000"
  // on, then by id the next 500 and the last 7, and at last what is later than "2000".
  const many = 2 * PULL_PAGE + 7;
  for (let i = 0; i < many; i += 1) table.put(row(`n${i}`), "2000");
  table.put(row("later"), "3000");
  const { sync, all } = madeDevice(table);
  sync.start("me");
  await sync.syncNow();
  expect(await all()).toHaveLength(many + 1);
  // Has the very time at which the last pull ended, so a pull that asked only for later times
  // would miss it.
  table.put(row("latest"), "3000");
  await sync.syncNow();
  expect(await all()).toHaveLength(many + 2);
});

test("a record that was damaged on the device comes again from the account", async () => {
  const table = new MadeTable();
  for (const id of ["1", "2"]) table.put({ id, text: id, updated_at: 1, deleted: false, user_id: "me" });
  const { store, sync, all } = madeDevice(table);
  sync.start("me");
  await sync.syncNow();
  await store.transact((records) => ({
    put: [{ ...(records.get("1") as Note), text: 0 as unknown as string }],
    result: 0,
  }));
  expect(texts(await all())).toEqual(["2"]);
  // A new sync on the same store, as after a restart. The row on the server has kept its old
  // stamp, so the record returns only if the pull goes back behind what was already read.
  const opened = new RecordSync(KIND, { store, client: table });
  opened.start("me");
  await opened.syncNow();
  expect(texts(await all())).toEqual(["1", "2"]);
});

test("a failed pass loses nothing and says so; without a network none is tried", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const table = new MadeTable();
  let online = false;
  const { sync, write, all } = madeDevice(table, { online: () => online });
  await write("1", "kept", 1);
  sync.start("me");
  await sync.syncNow();
  expect(sync.status).toBe("offline");
  online = true;
  table.isDown = true;
  await sync.syncNow();
  expect(sync.status).toBe("failed");
  expect((await all())[0]).toMatchObject({ text: "kept", dirty: true });
  table.isDown = false;
  const { insert } = table;
  // Answers without an error that still confirm nothing: no list, an empty list, and a list of
  // unreadable rows. None may pass for a sync, or the record would no longer count as unsent.
  for (const data of [{ ok: "maybe" }, [], [null, "…"]]) {
    table.insert = async () => ({ data, error: null });
    await sync.syncNow();
    expect(sync.status).toBe("failed");
  }
  table.insert = insert;
  await sync.syncNow();
  expect([sync.status, table.rows.size]).toEqual(["synced", 1]);
  sync.stop();
  expect(sync.status).toBe("signedOut");
});

test.each(["arrives", "is lost"])(
  "a record changed again while its push %s is no conflict with itself",
  async (answer) => {
    vi.spyOn(console, "warn").mockImplementation(() => undefined);
    const table = new MadeTable();
    // Were the second change taken for a conflict, a "1-copy" record could appear; the single text
    // expected at the end rules that out.
    const copy = (row: Note) => ({ ...row, id: `${row.id}-copy` });
    const { sync, write, all } = madeDevice(table, {}, { ...KIND, copy });
    await write("1", "first", 1);
    const { insert } = table;
    table.insert = async (...rows) => {
      // Puts the real insert back first, so only the first push is disturbed. It works detached
      // from the table because it is an arrow function.
      table.insert = insert;
      const held = await insert(...rows);
      await write("1", "second", 2);
      // In both cases the table has already stored "first". When the answer is lost, the device
      // cannot know that, and must not take its own row for someone else's on the next pass.
      return answer === "is lost" ? { data: null, error: { status: 0 } } : held;
    };
    sync.start("me");
    for (let passes = 0; passes < 3; passes += 1) await sync.syncNow();
    expect([texts(await all()), table.rows.get("1")?.text]).toEqual([["second"], "second"]);
  },
);

test("a change is written whole or not at all", async () => {
  const { store, all, write, database } = madeDevice(new MadeTable());
  await write("1", "first", 1);
  const refuse = () => {
    throw new Error("no");
  };
  await expect(store.transact(refuse)).rejects.toThrow("no");
  // A function cannot be cloned into the database, so this put fails.
  const bad = { id: "2", text: (() => "") as unknown as string, updatedAt: 1, deleted: false, ...blank };
  // The drop and the meta entry are good by themselves; the bad put has to undo them as well.
  const mixed = store.transact(() => ({ drop: ["1"], put: [bad], meta: { a: "b" }, result: 0 }));
  await expect(mixed).rejects.toThrow(`${database} transaction`);
  expect(texts(await all())).toEqual(["first"]);
  expect(await store.transact((_, meta) => ({ result: [...meta] }))).toEqual([]);
});
