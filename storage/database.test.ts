/*
 * Runs the helpers of `database.ts` through openings, refusals and failed writes. Two tests set
 * versions 1 and 2 of one database against each other, one hands `inTransaction` transactions that
 * have already failed, and one takes a key-value store through writes, reads and deletes. Database
 * names differ between the tests, and the key-value store has a factory of its own, so no test
 * finds what another wrote.
 */
import { IDBFactory } from "fake-indexeddb";
import "../test/made/madeDatabases.ts";
import type { DBSchema } from "idb";
import { expect, test, vi } from "vitest";
import { BLOCK_CHANNEL } from "../src/data/blocks/blockChannel.ts";
import { type Durability, inTransaction, openKvStore, openVersionedDb } from "./database.ts";

interface Letters extends DBSchema {
  a: { key: string; value: string };
}

/**
 * A timer rather than a bare promise, so that database events and channel messages already on
 * their way get their turn.
 */
const soon = () => new Promise((resolve) => setTimeout(resolve, 5));

test("one connection for all, until another page needs a newer version", async () => {
  const versions: number[] = [];
  let fresh = 0;
  const open = openVersionedDb<Letters>(
    "shared",
    1,
    (database, _, old) => {
      versions.push(old);
      database.createObjectStore("a");
    },
    {
      onOpen: () => {
        fresh += 1;
      },
    },
  );
  // The second call comes while the first is still opening and gets the same promise, so `upgrade`
  // and `onOpen` run once.
  const [one, two] = await Promise.all([open(), open()]);
  expect(one).toBe(two);
  expect([versions, fresh]).toEqual([[0], 1]);

  // Asking for version 2 makes the older connection close itself in `blocking`; otherwise this
  // would wait without end.
  const newer = await openVersionedDb("shared", 2, (_, _t, old) => void versions.push(old))();
  expect(versions).toEqual([0, 1]);
  newer.close();
  // The older page asks anew and is told that its version is gone; a later call tries once more.
  await expect(open()).rejects.toThrow(/version/);
  await expect(open()).rejects.toThrow(/version/);
});

test("an upgrade that another page holds up fails with the given words, and works when that page is gone", async () => {
  const stubborn = await new Promise<IDBDatabase>((resolve) => {
    const request = indexedDB.open("held", 1);
    request.onsuccess = () => resolve(request.result);
  });
  const open = openVersionedDb("held", 2, () => undefined, { blocked: "held up" });
  await expect(open()).rejects.toThrow("held up");
  stubborn.close();
  // The refused opening still succeeds once the holder is gone, and `openOnce` then closes that
  // late connection.
  await soon();
  expect((await open()).version).toBe(2);
});

test("on a full device charts make room for what cannot be fetched again, and for nothing else", async () => {
  const channel = new BroadcastChannel(BLOCK_CHANNEL);
  const heard: unknown[] = [];
  channel.onmessage = ({ data }) => heard.push(data);
  const refused = (durability: Durability, name: string) => {
    const error = new DOMException("no room", name);
    const transaction = { durability, done: Promise.reject(error), error, abort: () => undefined };
    return expect(inTransaction(transaction, async () => undefined)).rejects.toBe(error);
  };
  await refused("relaxed", "QuotaExceededError");
  await refused("strict", "DataError");
  // Silence counts only after a message has had time to arrive.
  await soon();
  expect(heard).toEqual([]);
  await refused("strict", "QuotaExceededError");
  await vi.waitFor(() => expect(heard).toEqual([{ t: "room", bytes: expect.any(Number) }]));
  channel.close();
});

test("a key-value store keeps pairs and says when a write failed", async () => {
  const store = openKvStore("pairs", new IDBFactory(), "strict");
  expect(
    await store.putAll([
      ["b", 2],
      ["a", { deep: [1] }],
    ]),
  ).toBe(true);
  // A function cannot be cloned into a database, so `put` throws, and the store answers false.
  expect(await store.put("c", () => "no data")).toBe(false);
  expect(await store.entries()).toEqual([
    ["a", { deep: [1] }],
    ["b", 2],
  ]);
  expect(await store.delete("a", "none")).toBe(true);
  expect([await store.keys(), await store.values(), await store.get("a")]).toEqual([["b"], [2], undefined]);

  const nowhere = openKvStore("pairs", undefined);
  expect(await nowhere.put("a", 1)).toBe(false);
  await expect(nowhere.get("a")).rejects.toThrow("No IndexedDB here");
});
