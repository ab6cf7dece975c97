/*
 * Checks how the block index learns of blocks step by step and what it answers meanwhile. Made
 * index files pass through the real parser before they are added, so a block or child has to lie
 * in the area of the file that lists it. The tests give files in order and ask again after each,
 * since an answer moves from "not yet" to a block or "none" as files are read. A last table checks
 * the meeting of tile and box by itself.
 */
import { beforeEach, expect, test } from "vitest";
import { HASH, hashOf, MANIFEST, type MadeBlock, madeIndexFile, TIERS } from "../../../test/made/madeRelease.ts";
import { BlockIndex, tileMeets } from "./blockIndex.ts";
import { parseBlockIndexFile } from "./indexFile.ts";
import { type Cadence, parseBlockManifest } from "./releaseManifest.ts";
import type { TilePlace } from "./tileKey.ts";

/**
 * Its parents link the steps below: 1706/1443 lies in 213/180 at zoom 9, in 26/22 at zoom 6 and in
 * 6/5 at zoom 4.
 */
const DEEP = { source: "survey", z: 12, x: 1706, y: 1443 };
const AREA: TilePlace = [4, 6, 5];
let index: BlockIndex;

function give(cadence: Cadence, tile: TilePlace, blocks: readonly MadeBlock[], more = {}) {
  const json = madeIndexFile(cadence, tile, blocks, more);
  index.addFile({ cadence, tile }, parseBlockIndexFile(json, TIERS, tile, cadence));
}
const names = (files: readonly { readonly cadence: string; readonly tile: TilePlace }[]) =>
  files.map(({ cadence, tile }) => `${cadence} ${tile.join("/")}`);

// An index takes a file in only once, so a shared one would carry the files of one test into the
// next.
beforeEach(() => {
  index = new BlockIndex(parseBlockManifest(MANIFEST, "https://data.test/manifest.json"));
});

test("tells which files to read until the block is known", () => {
  expect(index.blockFor(DEEP)).toBe("not yet");
  expect(names(index.filesFor(DEEP))).toEqual(["water 0/0/0", "water 4/6/5", "ground 0/0/0"]);
  // A coarse tile is listed in the world files.
  expect(names(index.filesFor({ z: 3, x: 3, y: 2 }))).toEqual(["water 0/0/0", "ground 0/0/0"]);
  give("water", [0, 0, 0], []);
  give("ground", [0, 0, 0], []);
  give("water", AREA, [], { children: { 6: { "26/22": [HASH, 1, 2] } }, sources: ["survey"] });
  expect(names(index.filesFor(DEEP))).toEqual(["water 6/26/22"]);
  // The file 6/26/22 is still unread, but the area's root file lists its sources without "base",
  // so there is nothing to wait for.
  expect(index.blockFor({ ...DEEP, source: "base" })).toBe("none");
  give("water", [6, 26, 22], [{ hash: 3, extent: 9, x: 213, y: 180, band: [9, 12], sources: ["survey"] }]);
  expect(index.blockFor(DEEP)).toMatchObject({ id: hashOf(3) });
  // 1600 >> 6 is 25, an area for which no child file is named, and the root and world files are
  // read.
  expect(index.blockFor({ ...DEEP, x: 1600 })).toBe("none");
});

test("answers with the finest block, or the one preferred", () => {
  const blocks = [
    { hash: 1, extent: 5, x: 13, y: 11, band: [5, 8] },
    { hash: 2, extent: 6, x: 26, y: 22, band: [7, 9] },
  ] as const;
  give("water", AREA, blocks);
  const key = { source: "base", z: 8, x: 106, y: 90 };
  expect(index.blockFor(key)).toMatchObject({ id: hashOf(2) });
  // Candidates come in the order in which their bands were added, not by fineness, so the first is
  // the block of zooms 5 to 8.
  expect(index.blockFor(key, ([first, second]) => (first ?? second) as never)).toMatchObject({ id: hashOf(1) });
  expect(index.blockFor({ ...key, z: 6, x: 26, y: 22 })).toMatchObject({ id: hashOf(1) });
  const coarse = index.fetchable(hashOf(1));
  expect(coarse && "band" in coarse && index.bandsBeside(coarse)).toEqual({ finer: [7, 9] });
  // Given again, the file changes nothing.
  give("water", AREA, []);
  give("water", AREA, [{ ...blocks[0], hash: 9 }]);
  expect(index.fetchable(hashOf(9))).toBeUndefined();
});

test("finds blocks and files under a box, and anything by its id", () => {
  give("water", AREA, [{ hash: 1, extent: 6, x: 26, y: 22, band: [6, 8] }]);
  const here = [-30, 46, -29, 47] as const;
  expect(names(index.filesReadUnder(here))).toEqual(["water 4/6/5"]);
  expect(names(index.filesUnder(here, { cadence: "water" }))).toEqual(["water 0/0/0"]);
  // Only the file at zoom 4 is read, and a limit of 0 leaves it out.
  expect(names(index.filesReadUnder(here, { tierZ: 0 }))).toEqual([]);
  expect(index.allIn(here)).toHaveLength(1);
  expect(index.blocksIn("water", "public", [6, 8], here)).toHaveLength(1);
  expect(index.blocksIn("water", "public", [6, 8], [10, 46, 11, 47])).toHaveLength(0);
  expect(index.fetchable(`i-water-${HASH}`)).toMatchObject({ index: true, tile: [0, 0, 0] });
  expect(index.fetchable(`d-${HASH}`)).toMatchObject({ doc: true });
});

// Tile 1/0/0 spans 180° west to 0°. A box from 170 to -170 is taken as 170 to 190, and meets the
// tile one turn further east.
test.each([
  ["across the antimeridian", [1, 0, 0], [170, 0, -170, 10], true],
  ["east of it", [3, 0, 3], [170, 1, 190, 10], true],
  ["touching from the east", [1, 0, 0], [0, 1, 10, 10], false],
  ["touching from the south", [1, 0, 0], [-20, -10, -10, 0], false],
] as const)("a box %s", (_, tile, box, meets) => expect(tileMeets(tile, box)).toBe(meets));
