/*
 * Runs the block store on disks in memory and checks which blocks stay when room is short, when
 * the same id is written twice and after a restart. Sizes are a few bytes, so each expected list
 * can be worked out by hand from the order of writes and uses. The tests with a restart open two
 * stores in turn on the same disk and records, and retire the first so that its changes are
 * written before the second reads them.
 */
import "../../test/made/madeDatabases.ts";
import { expect, test, vi } from "vitest";
import { parseBlockManifest } from "../../src/data/blocks/releaseManifest.ts";
import { type BlockDisk, memoryDisk } from "../../storage/blocks/blockDisks.ts";
import { openKvStore } from "../../storage/database.ts";
import { servedRelease } from "../../test/made/servedRelease.ts";
import { type BlockStoreOptions, openBlockStore } from "./blockStore.ts";

const bytes = (length: number) => new Uint8Array(length).fill(7);

/** A disk with room for so many bytes. */
function smallDisk(room: number): BlockDisk {
  const disk = memoryDisk(`small-${Math.random()}`);
  const write = async (id: string, data: Uint8Array<ArrayBuffer>) => {
    // The block being written is left out of the sum, so that writing it over counts its size
    // once.
    const sizes = await Promise.all(
      (await disk.list()).filter((other) => other !== id).map((other) => disk.size(other)),
    );
    const total = sizes.reduce((sum, size) => sum + size, data.length);
    // `writeFile` evicts only for errors that `isDiskFull` accepts, so the name matters here.
    if (total > room) throw new DOMException("no room", "QuotaExceededError");
    await disk.write(id, data);
  };
  return { ...disk, write };
}

test("a full disk loses the blocks not used for longest, never pinned ones or those in use", async () => {
  const disk = smallDisk(100);
  const news: string[] = [];
  const store = await openBlockStore({
    disk,
    inUse: (id) => id === "boat",
    changed: (gained, gone) => news.push(...gained.map((id) => `+${id}`), ...gone.map((id) => `-${id}`)),
  });
  // The pin names a block that is not there yet; it counts as pinned from the moment it is
  // written.
  store.setPin({ id: "bay", blocks: ["saved"], bbox: [1, 2, 3, 4] });
  // Five times 20 bytes fill the disk of 100.
  for (const id of ["saved", "boat", "i-water-1", "old", "young"]) await store.write(id, bytes(20));
  // Moves `old` behind `young`, which is now the first that may go.
  store.use(["old"]);
  // 115 bytes don't fit. `saved` is pinned, `boat` is in use and `i-water-1` is an index block, so
  // `young` goes, and 80 + 15 fit.
  await store.write("new", bytes(15));
  expect(store.ids.sort()).toEqual(["boat", "i-water-1", "new", "old", "saved"]);
  expect(news.slice(-2)).toEqual(["-young", "+new"]);
  // Only `old` and `new` can go, 35 bytes together. That leaves 60, and 60 + 70 is still too much;
  // the second eviction frees nothing, which ends the attempts.
  await expect(store.write("huge", bytes(70))).rejects.toMatchObject({
    reason: "full",
    message: "no room for block huge (70 bytes): every block held is pinned or in use",
  });
  expect(await disk.list()).not.toContain("huge");
});

test("room that others need for their records is not filled with blocks again", async () => {
  const store = await openBlockStore({ disk: memoryDisk("room") });
  for (const id of ["a", "b", "c"]) await store.write(id, bytes(20));
  // `a` and `b` go, as 20 bytes are less than 30. The budget then shrinks to the 20 bytes of `c`.
  await store.makeRoom(30);
  expect(store.ids).toEqual(["c"]);
  // 40 loose bytes exceed that budget by 20, so `c` goes and the block just written is spared.
  await store.write("d", bytes(20));
  expect(store.ids).toEqual(["d"]);
});

test("a block that is held, or being written, is not written again: others may be reading it", async () => {
  const disk = memoryDisk("busy");
  const write = vi.fn(disk.write);
  const store = await openBlockStore({ disk: { ...disk, write } });
  // The second write waits for the first, finds the block held and only notes the newer release.
  await Promise.all([store.write("a", bytes(5), "v1"), store.write("a", bytes(5), "v2")]);
  await store.write("a", bytes(5), "v2");
  expect([write.mock.calls.length, store.stats.bytes, ...store.carried]).toEqual([1, 5, "v2"]);
  await store.drop(["a"]);
  await store.write("a", bytes(5));
  expect(await store.read("a")).toEqual(bytes(5));
});

test("a restart finds blocks, pins and releases again, and what a crash left behind", async () => {
  const meta = openKvStore("meta", indexedDB, "relaxed");
  const options: BlockStoreOptions = { disk: memoryDisk("kept"), meta };
  const first = await openBlockStore(options);
  await first.write("a", bytes(5), "v1");
  await first.write("b", bytes(6), "v1");
  first.setPin({ id: "bay", blocks: ["a"], bbox: [1, 2, 3, 4] });
  const served = servedRelease({ version: "v1" }, []).get("blocks/v1/manifest.json");
  const manifest = parseBlockManifest(
    JSON.parse(new TextDecoder().decode(served)),
    "https://data.example/manifest.json",
  );
  expect(await first.keepManifests([manifest])).toBe(true);
  await first.retire();
  // As after a crash: `b` has a record but no file, and `c` has a file but no record.
  await options.disk.remove("b");
  await options.disk.write("c", bytes(9));

  const second = await openBlockStore(options);
  // `c` comes first because a block without a record counts as last used at 0.
  expect(second.ids).toEqual(["c", "a"]);
  expect(second.stats.bytes).toBe(14);
  expect(second.pins).toEqual([{ id: "bay", blocks: ["a"], bbox: [1, 2, 3, 4] }]);
  expect([...second.carried]).toEqual(["v1"]);
  expect(await second.keptManifests()).toEqual([manifest]);
  // The record of `b` was deleted on opening, and `c` has none until it is used or stamped.
  expect((await meta.keys()).sort()).toEqual(["b:a", "manifests", "p:bay"]);

  const [kept] = (await meta.get("manifests")) as { json: string; sha256: string }[];
  // The text no longer matches its hash, so the manifest is passed over.
  await meta.put("manifests", [{ ...kept, json: kept?.json.replace("v1", "v2") }]);
  expect(await second.keptManifests()).toEqual([]);
});

test("while the list of saved areas can't be read nothing is let go, and then only what they don't need", async () => {
  const meta = openKvStore(`meta-${Math.random()}`, indexedDB, "relaxed");
  const disk = memoryDisk("unread");
  const first = await openBlockStore({ disk, meta });
  first.setPin({ id: "bay", blocks: ["saved"] });
  for (const id of ["saved", "other"]) await first.write(id, bytes(20));
  await first.retire();
  // One failure is for the opening, the other for the first `evict`; after that the real list is
  // read.
  const entries = vi.fn(meta.entries).mockRejectedValueOnce(new Error("busy")).mockRejectedValueOnce(new Error("busy"));
  const store = await openBlockStore({ disk, meta: { ...meta, entries } });
  // The first call frees nothing as the pins are unknown. The second learns that `saved` is pinned
  // and frees only the 20 bytes of `other`, though 40 were asked for.
  expect([await store.evict(40), await store.evict(40), store.ids]).toEqual([0, 20, ["saved"]]);
});
