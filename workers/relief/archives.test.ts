/*
 * Checks how a list of relief archives is parsed and how coverage and plates are then read through
 * it. Small builders make a valid list around one tile of zoom 8 and the four sets below it, and
 * each test spoils or extends what it needs. The reads are fakes that note each tile asked for, so
 * the tests can count how often the archives were really used. Time is a plain variable where
 * retries matter, which lets an hour pass without waiting.
 */
import { expect, test } from "vitest";
import { GAIN_SIDE, LEVEL_FILE } from "../../src/chart/hachure/levelFile.ts";
import { LEVELS, RELIEF_GATE } from "../../src/chart/hachure/reliefGate.ts";
import type { TileKey } from "../../src/data/blocks/tileKey.ts";
import { ArchiveRelief } from "./archiveRelief.ts";
import { parseReliefArchives } from "./reliefArchives.ts";

const levels = { v: LEVELS.v, top: LEVELS.top, size: LEVELS.size, land: "" };
/**
 * Whatever is passed as the third argument replaces the levels: set(4, 6, {}) is a set without
 * any.
 */
const set = (x: number, y: number, more: object = { levels }) => ({ id: `z9-${x}-${y}`, routeBounds: [], ...more });
/**
 * The children of 8/2/3: columns 2 · 2 and 2 · 2 + 1, rows 2 · 3 and 2 · 3 + 1.
 */
const FOUR = [set(4, 6), set(5, 6), set(4, 7), set(5, 7)];
const Z8 = { id: "z8-2-3", sets: FOUR.map(({ id }) => id) };
/**
 * The extra fields are spread last, so a test can overwrite the engine or the tile size.
 */
const archive = (path: string, sets: readonly unknown[], more: object = {}) => ({
  path,
  engine: RELIEF_GATE.engine,
  tileSize: RELIEF_GATE.tileSize,
  z8: [Z8],
  sets,
  ...more,
});
const gate = (...archives: unknown[]) => ({ format: RELIEF_GATE.format, built: "now", archives });

test("the archive of a tile is found by the set above it, and open data stays", () => {
  const { archives, read } = parseReliefArchives(
    gate(archive("public-a.pmtiles", FOUR), archive("b.pmtiles", [set(4, 6), set(9, 9)])),
  );
  // Four sets in the first archive and two in the second. Set 4/6 is in both and counts twice.
  expect(read).toEqual({ archives: 2, setsValid: 6, setsRejected: 0, rejectedBy: {} });
  // Plates lie four zooms below the sets, so column 64 and row 96 belong to set 4/6. Of the two
  // archives that have it, the first in the list is used.
  expect(archives?.plateArchive(4 << 4, 6 << 4)).toBe("relief/v1/public-a.pmtiles");
  expect(archives?.plateArchive(9 << 4, 9 << 4)).toBe("relief/v1/b.pmtiles");
  expect(archives?.plateArchive(0, 0)).toBeUndefined();
  const at = (zr: number, tx: number, ty: number) => archives?.levelArchive({ zr, tx, ty });
  // 11/16/24 and 12/32/48 both lie under set 4/6, but zoom 12 is too deep for the levels. Nothing
  // covers 8/0/0.
  expect([at(8, 2, 3), at(11, 16, 24), at(12, 32, 48), at(8, 0, 0)].map((url) => url !== undefined)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  // The ancestors of 8/2/3: 7/1/1, 3/0/0 and 0/0/0.
  expect([7, 3, 0].map((zr) => archives?.levelsUnder({ zr, tx: 2 >> (8 - zr), ty: 3 >> (8 - zr) }))).toEqual([
    true,
    true,
    true,
  ]);
});

// A refused document counts once, a refused archive once for each of its four sets. In the last
// row each of the three entries is refused for itself.
test.each([
  ["another format", { ...gate(), format: "else" }, { gate: 1 }],
  ["no list", { format: RELIEF_GATE.format }, { gate: 1 }],
  ["nothing", undefined, { gate: 1 }],
  ["another engine", gate(archive("a", FOUR, { engine: "else" })), { engine: 4 }],
  ["another size", gate(archive("a", FOUR, { tileSize: 512 })), { tileSize: 4 }],
  ["unknown sets", gate(archive("a", [{ id: "z7-1-1", routeBounds: [] }, { id: "z9-1-1" }, 3])), { gate: 3 }],
])("a document with %s gives no archives", (_, json, rejectedBy) => {
  expect(parseReliefArchives(json)).toMatchObject({ archives: undefined, read: { rejectedBy } });
});

test("one level missing among four: the tile above has none", () => {
  // Set 4/6 is still listed but has no levels. Tile 8/2/3 needs all four, while 9/5/7 depends on
  // its own set alone.
  const { archives } = parseReliefArchives(gate(archive("a", [...FOUR.slice(1), set(4, 6, {})])));
  expect(archives?.levelArchive({ zr: 8, tx: 2, ty: 3 })).toBeUndefined();
  expect(archives?.levelsUnder({ zr: 7, tx: 1, ty: 1 })).toBe(false);
  expect(archives?.levelArchive({ zr: 9, tx: 5, ty: 7 })).toBe("relief/v1/a");
});

const levelsOf = (reads: TileKey[], doc: () => unknown) => ({
  reads: {
    version: async () => "1",
    doc: async () => doc(),
    tile: async (key: TileKey) => {
      reads.push(key);
      // The marker byte, gains that are all zero, and one byte in place of a picture, which the
      // fake decoder ignores. With these gains the 200 of every pixel comes out unchanged.
      return Uint8Array.from([LEVEL_FILE, ...new Uint8Array(GAIN_SIDE ** 2), 1]);
    },
  },
  decode: async () => ({
    width: LEVELS.size,
    height: LEVELS.size,
    rgba: new Uint8Array(4 * LEVELS.size ** 2).fill(200),
  }),
});

test("the coarsest levels are composed once, and a release without archives is asked again later", async () => {
  const reads: TileKey[] = [];
  let doc: unknown;
  let now = 0;
  const relief = new ArchiveRelief({ ...levelsOf(reads, () => doc), now: () => now });
  const { signal } = new AbortController();
  const tile = { zr: 7, tx: 1, ty: 1, dpr: 0.125 };
  expect(await relief.level(tile, signal)).toBeUndefined();
  doc = gate(archive("a-0123456789ab.pmtiles", FOUR));
  // The list is there by now, but no time has passed since the first answer, so it is not asked
  // for again.
  expect(await relief.level(tile, signal)).toBeUndefined();
  now = 3_600_000;
  // The whole world is asked for at the same time.
  const [level] = await Promise.all([tile, { ...tile, zr: 0, tx: 0, ty: 0 }].map((one) => relief.level(one, signal)));
  // Both tiles need 8/2/3, yet it is read once. Its three neighbours are not in the list and cause
  // no read.
  expect(reads).toEqual([{ source: "relief/v1/a", z: 8, x: 2, y: 3 }]);
  // A quarter of the tile has hills.
  expect(level?.length).toBe(64 * 64);
  // At this dpr a side has 64 pixels, and the one child with coverage fills 32 × 32 of them.
  expect(level?.filter((value) => value === 200).length).toBe(32 * 32);
  await relief.level(tile, signal);
  expect(reads).toHaveLength(1);
  const [plate] = await relief.plates([{ x: 0, y: 0 }], signal);
  expect(plate).toBeUndefined();
});

test("a list that cannot be read is asked for less and less often, however many tiles want it", async () => {
  let [now, asked] = [0, 0];
  const doc = () => {
    asked += 1;
    throw new Error("not found");
  };
  const relief = new ArchiveRelief({ ...levelsOf([], doc), now: () => now });
  const tile = { zr: 7, tx: 1, ty: 1, dpr: 0.125 };
  // 720 tiles ask, one every five seconds. A steady wait of 20 seconds would read the list 180
  // times, so the limit below holds only if the waits grow.
  for (; now < 3_600_000; now += 5000) {
    await expect(relief.level(tile, new AbortController().signal)).rejects.toThrow("not found");
  }
  expect(asked).toBeLessThan(12);
});

test("coverage that was shown before is not decoded again, though its bytes went to the page", async () => {
  const kept = new Map<string, Uint8Array<ArrayBuffer>>();
  const cache = {
    get: async () => kept,
    put: async (key: string, level: Uint8Array<ArrayBuffer>) => void kept.set(key, level),
  };
  const reads: TileKey[] = [];
  const visit = async (dpr: number, built = "now", whole = false) => {
    const doc = { ...gate(archive("a-0123456789ab.pmtiles", FOUR)), built };
    // Each visit has a new reader with nothing composed or listed, so only the cache can spare it
    // a read.
    const relief = new ArchiveRelief({ ...levelsOf(reads, () => doc), cache });
    const level = await relief.level({ zr: 8, tx: 2, ty: 3, dpr, whole }, new AbortController().signal);
    // Transferring detaches the buffer, as sending it to the page does. Had the cache kept this
    // same array, the second visit would get a length of 0.
    return structuredClone(level, { transfer: level ? [level.buffer] : [] })?.length;
  };
  expect([await visit(0.125), await visit(0.125), reads.length]).toEqual([64 * 64, 64 * 64, 1]);
  // Another dpr has another key, and a list built at another time has another id, so each of these
  // two visits reads once more.
  expect([await visit(0.25), await visit(0.125, "later"), reads.length]).toEqual([128 * 128, 64 * 64, 3]);
  // Where it is magnified it keeps its pixels.
  expect(await visit(0.125, "now", true)).toBe(LEVELS.size ** 2);
});
