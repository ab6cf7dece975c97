/*
 * Two devices of one account, each with a local database of its own, sync through one made backend
 * and must end with the same records. KIND turns a record into a table row and back, and
 * madeDevice joins store, client and sync for one device. The test writes to the local stores
 * only; what reaches the other device has gone through the sync.
 */
import "../../../test/made/madeDatabases.ts";
import { expect, test } from "vitest";
import { isRecord } from "../../../src/json.ts";
import type { SyncedRecord } from "../../../src/sync/recordMerge.ts";
import type { SyncBackend } from "../../../storage/sync/recordPull.ts";
import { type RecordKind, RecordSync } from "../../../storage/sync/recordSync.ts";
import { openSyncedRecordDb } from "../../../storage/sync/syncedRecordDb.ts";
import { type MadeAnswer, type MadePerson, madeBackend } from "../../../test/made/madeBackend.ts";

interface Mark extends SyncedRecord {
  readonly name: string;
}

/**
 * 1000 becomes "1970-01-01T00:00:01.000Z", and fromRow parses that back to 1000.
 */
const timeText = (ms: number): string => new Date(ms).toISOString();

const KIND: RecordKind<Mark> = {
  table: "marks",
  columns: ["id", "name", "updated_at", "deleted", "server_updated_at"],
  fromRow: (row) =>
    isRecord(row)
      ? {
          ...{ id: String(row.id), name: String(row.name), updatedAt: Date.parse(String(row.updated_at)) },
          ...{ deleted: row.deleted === true, dirty: false, owner: null, base: null },
        }
      : undefined,
  toRow: ({ id, name, updatedAt, deleted }, user_id) => ({
    ...{ id, user_id, name, deleted },
    updated_at: timeText(updatedAt),
  }),
  isSame: (a, b) => a.name === b.name,
};

function madeDevice(person: MadePerson, database: string) {
  // Turns the backend's answer into data and error: 200 gives a null error, another status an
  // error with the body's fields beside it.
  const answerOf = ({ status, body }: MadeAnswer) => ({
    data: body,
    error: status === 200 ? null : { status, ...body },
  });
  const client: SyncBackend = {
    select: async (table, selection) => answerOf(await person.select(table, selection)),
    insert: async (table, rows) => answerOf(await person.insert(table, rows)),
  };
  const store = openSyncedRecordDb<Mark>({ database, version: 1, normalize: (row) => row as Mark });
  const sync = new RecordSync(KIND, { store, client, pushDelayMs: 60_000 });
  const names = () => store.transact((records) => ({ result: [...records.values()].map(({ name }) => name).sort() }));
  // A local edit is dirty, whereas fromRow marks what comes from the server as not dirty.
  const write = (id: string, name: string, updatedAt: number, deleted = false) =>
    store.transact(() => ({
      put: [{ id, name, updatedAt, deleted, dirty: true, owner: null, base: null }],
      result: undefined,
    }));
  return { sync, names, write };
}

test("two devices of an account end with the same records, changes and deletions too", async () => {
  const { ann } = await madeBackend();
  const [one, two] = [madeDevice(ann, "one"), madeDevice(ann, "two")];
  const syncAll = async () => {
    // Device one goes twice: on its first turn two has not pushed yet, so only the second can
    // bring it two's records.
    for (const { sync } of [one, two, one]) {
      sync.start(ann.id);
      await sync.syncNow();
      expect(sync.status).toBe("synced");
    }
  };
  const both = async () => [await one.names(), await two.names()];
  await one.write("1", "rock", 1000);
  await one.write("2", "quay", 1000);
  await two.write("3", "buoy", 1000);
  await syncAll();
  expect(await both()).toEqual([
    ["buoy", "quay", "rock"],
    ["buoy", "quay", "rock"],
  ]);
  // The time decides, not the order of writing or syncing: 2000 beats 1500, so "big rock" must
  // stand on both devices.
  await two.write("1", "big rock", 2000);
  await one.write("1", "small rock", 1500);
  // A deletion is a write with a later time. Afterwards names() must show neither "quay" nor the
  // empty name.
  await one.write("2", "", 3000, true);
  await syncAll();
  expect(await both()).toEqual([
    ["big rock", "buoy"],
    ["big rock", "buoy"],
  ]);
  for (const { sync } of [one, two]) sync.stop();
});
