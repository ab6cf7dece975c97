/*
 * Drives DepthTiles step by step against made-up blocks and checks what it decodes, keeps, reads
 * again and reports as failed. Each test sets what the release has, what its block leaves out and
 * what the block is called, then lets readAll play whole steps. The list of texts read shows
 * whether a result came from memory or from the block. All of it is set afresh before each test,
 * so no decoded tile carries over.
 */
import { beforeEach, expect, it, test } from "vitest";
import { colour, plainRaster } from "../../../standin/data/encoders/paletteEncoder.ts";
import { b64url } from "../../bytes.ts";
import type { TileBytes } from "../../chart/depth/terrainTiles.ts";
import { BATHY_API } from "../../data/bathymetry/dataRoots.ts";
import { REFUSED_URL } from "../../data/bathymetry/tileRouting.ts";
import type { TileKey } from "../../data/blocks/tileKey.ts";
import { DepthTiles, type FoundTile, RGBA_TILES, type TileBlocks } from "./depthTiles.ts";

const BAY = `${BATHY_API}/bay-0123456789ab.pmtiles`;
/** What the release has, and the text that its block holds. */
let texts: (key: TileKey) => string | undefined;
/** What the block leaves out. */
let leftOut: (key: TileKey) => boolean;
let read: string[];
let block: string;
const blocks: TileBlocks = {
  bulkStep: true,
  // A tile without a text is one that the release lacks, while `leftOut` stands for one that it
  // has but its block does not hold.
  covers: (key) => (texts(key) === undefined ? "no" : "yes"),
  locate: () => block,
  has: (key) => !leftOut(key),
  failed: () => false,
  tile: (key) => {
    read.push(`${key.z}/${key.x}/${key.y}`);
    return texts(key);
  },
  spend: () => undefined,
};
const plain = (side = 256) => `u${b64url(plainRaster(side, side, colour(1, 2, 3)))}`;
let tiles: DepthTiles;
beforeEach(() => {
  tiles = new DepthTiles(blocks);
  texts = () => plain();
  leftOut = () => false;
  read = [];
  block = "first";
});

/** Steps until all of them are there, or so often in vain. */
function readAll(urls: readonly string[], steps = 200): (TileBytes | FoundTile | undefined)[] {
  // A plain tile takes two steps, one to read its text and one to decode it, so 25 tiles need 50
  // of the 200 steps.
  for (let i = 1; ; i += 1) {
    tiles.begin();
    const found = urls.map((url) => tiles.find(url, false, new Map()));
    const pixels = found.map((tile) => (typeof tile === "string" ? tile : tiles.pixels(tile)));
    tiles.end();
    if (i === steps || !pixels.includes(undefined)) return pixels;
  }
}

it("holds all the tiles that one layer needs, however many, and then the most recent", () => {
  const urls = Array.from({ length: RGBA_TILES + 9 }, (_, x) => `${BAY}/12/${x}/7.png`);
  expect(readAll(urls)).not.toContain(undefined);
  expect([tiles.held.rgba, read.length]).toEqual([urls.length, urls.length]);
  // A step that uses nothing protects nothing, so its end trims down to the limit.
  readAll([]);
  expect(tiles.held.rgba).toBe(RGBA_TILES);
});

it("asks for bulk steps until even a single tile is decoded", () => {
  // Both rounds share one DepthTiles: the first keeps the payload and owes the decoding, the
  // second finishes it.
  const steps = [1, 2].map(() => {
    const [pixels] = readAll([`${BAY}/12/1/1.png`], 1);
    return [pixels !== undefined, tiles.owed];
  });
  expect(steps).toEqual([
    [false, true],
    [true, false],
  ]);
});

it("reads an archive's missing tile out of its nearest ancestor, but no coarser one than zoom 9", () => {
  // Three zooms up, 4001 >> 3 and 4002 >> 3 are both 500, hence the one read of 10/500/500.
  texts = ({ z }) => (z === 10 ? plain() : undefined);
  const [tile] = readAll([`${BAY}/13/4001/4002.png`]);
  expect([...(tile as TileBytes).subarray(0, 4)]).toEqual([1, 2, 3, 252]);
  expect(read).toEqual(["10/500/500"]);
  // The archive's search ends at zoom 9 and never gets to 8. The base tiles are in no archive, so
  // they are looked for at their own zoom only.
  texts = ({ z }) => (z === 8 ? plain() : undefined);
  expect(readAll([`${BAY}/13/1/1.png`, `${BATHY_API}/base/8/1/1.png?v=1`, `${BATHY_API}/base/7/1/1.png`])).toEqual([
    "failed",
    expect.any(Uint8Array),
    "failed",
  ]);
});

it("reads a tile anew from another block", () => {
  const url = `${BAY}/12/1/1.png`;
  readAll([url]);
  readAll([url]);
  // The block's name is part of a tile's id, so the texels kept under "first" no longer match.
  block = "second";
  readAll([url]);
  expect(read).toEqual(["12/1/1", "12/1/1"]);
});

test.each([
  ["a refused row", `${REFUSED_URL}old%20bank/12/1/2`, "refused:old%20bank/12/1/2: a row this build cannot read"],
  ["no tile", `${BATHY_API}/about.json`, "data.quillomarn.example/bathymetry/v1/about.json: not a tile"],
  ["a hole in a complete row", `${BATHY_API}/base/7/1/2.png?v=3`, "base/7/1/2.png: missing from its row"],
])("%s is a problem that is named", (_, url, problem) => {
  texts = () => undefined;
  expect(readAll([url])).toEqual(["failed"]);
  expect([...tiles.problems]).toEqual([problem]);
});

test.each([
  ["of another size", () => plain(128)],
  ["of no raster codec", () => "bAAAA"],
  ["that could not be made", () => "M"],
  ["that is cut short", () => plain().slice(0, 6)],
])("a tile %s is read back once, and fails", (_, text) => {
  texts = text;
  expect(readAll([`${BAY}/12/1/1.png`])).toEqual(["failed"]);
  // The id is remembered as undecodable, so find() fails at once and the text is not read again.
  readAll([`${BAY}/12/1/1.png`]);
  expect(read).toHaveLength(1);
});

test("what a block leaves out is shown by the coarser tile", () => {
  // Zooms 14 and 13 are passed over; at 12, 3 >> 2 is 0 and 5 >> 2 is 1. The part cut out still
  // comes back at a full tile's size.
  leftOut = ({ z }) => z > 12;
  expect(readAll([`${BAY}/14/3/5.png`])).toEqual([expect.objectContaining({ length: 256 * 256 * 4 })]);
  expect(read).toEqual(["12/0/1"]);
});
