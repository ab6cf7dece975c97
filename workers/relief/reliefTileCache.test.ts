/*
 * Runs the cache against a database by name, where a second cache of the same name plays the page
 * after a reload. The second test holds an older version open, so that the upgrade is blocked.
 */
import "../../test/made/madeDatabases.ts";
import { expect, test, vi } from "vitest";
import { emptyPlate, type Plate, plateBytes } from "../../src/chart/hachure/plate.ts";
import { ReliefTileCache } from "./reliefTileCache.ts";

/** Of a thousand bytes and a little. */
const plateOf = (tx: number): Plate => ({ ...emptyPlate(tx, 0), pts: new Float32Array(250) });

test("plates are there again after a reload, and the oldest go when it is full", async () => {
  // Four plates of just over 1000 bytes stay below 4500. The fifth passes it, and the oldest go
  // until no more than 2500 is left: two plates, 4 and 5.
  const options = { name: "relief-test", bytesOf: plateBytes, highBytes: 4500, lowBytes: 2500 };
  const cache = ReliefTileCache.create(options);
  const keys = [1, 2, 3, 4, 5].map(String);
  expect((await cache?.get(keys))?.size).toBe(0);
  for (const key of keys.slice(0, 4)) {
    await cache?.put(key, plateOf(Number(key)));
    // Eviction goes by time of writing in milliseconds, so each plate needs its own.
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  const reloaded = ReliefTileCache.create(options);
  expect((await reloaded?.get(keys))?.get("3")).toEqual(plateOf(3));
  expect((await reloaded?.get(keys))?.size).toBe(4);
  await reloaded?.put("5", plateOf(5));
  await vi.waitFor(async () => expect([...((await reloaded?.get(keys)) ?? new Map()).keys()]).toEqual(["4", "5"]));
});

test("a sleeping page of an older program keeps nobody waiting for hills", async () => {
  const name = "relief-held";
  const asleep = await new Promise((resolve) => {
    const request = indexedDB.open(name, 1);
    request.onsuccess = () => resolve(request.result);
  });
  const cache = ReliefTileCache.create({ name, bytesOf: plateBytes, highBytes: 4500, lowBytes: 2500 });
  expect((await cache?.get(["1"]))?.size).toBe(0);
  await cache?.put("1", plateOf(1));
  expect([asleep !== undefined, (await cache?.get(["1"]))?.size]).toEqual([true, 0]);
});
