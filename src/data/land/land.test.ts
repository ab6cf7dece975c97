/*
 * Builds index and detail tiles from lists of codes, then checks how they are parsed and what
 * discs meet in them. `quadtree` lists a tile's codes level by level, `packed` turns codes into
 * bytes, and `detail` adds the header line and parses the result. That order matters, because a
 * node's children are found by counting the split nodes before it.
 */
import { describe, expect, test } from "vitest";
import { b64url } from "../../bytes.ts";
import { cellM, cellOf, discInTile, MEETS_LAND, MEETS_UNKNOWN, MEETS_WATER, tilesOfDisc } from "./landDisc.ts";
import { childIndex, LAND, parseDetail, parseIndex, SIDE, SPLIT, splitsBefore, UNKNOWN, WATER } from "./landTile.ts";

/** Codes as bytes, four a byte. */
function packed(codes: readonly number[]): Uint8Array {
  const bytes = new Uint8Array(Math.ceil(codes.length / 4));
  // The first code takes the highest bits: SPLIT, LAND, WATER, LAND gives 11 01 00 01, or 209.
  // Places left over in the last byte stay 0, which reads as WATER.
  for (const [i, code] of codes.entries()) bytes[i >> 2] = (bytes[i >> 2] ?? 0) | (code << (6 - 2 * (i & 3)));
  return bytes;
}
const HEAD = { v: 1, z: 11, d: 11, x: 3, y: 4, err: 5 };
const detail = (codes: readonly number[], head: object = HEAD) =>
  parseDetail(`${JSON.stringify(head)}\n ${b64url(packed(codes))}\n`, 3, 4);

/** A tile's codes, level by level, from a test of single cells; uniform squares are not split further. */
function quadtree(codeOf: (x: number, y: number, size: number) => number): number[] {
  const codes: number[] = [];
  let level: (readonly [number, number])[] = [[0, 0]];
  // Nothing here limits the depth, so `codeOf` must not answer SPLIT for a size of 1.
  for (let size = SIDE; level.length > 0; size /= 2) {
    const next: (readonly [number, number])[] = [];
    for (const [x, y] of level) {
      const code = codeOf(x, y, size);
      codes.push(code);
      const half = size / 2;
      // North-west, north-east, south-west, south-east: `walk` takes bit 0 of a child's number for
      // x and bit 1 for y.
      if (code === SPLIT) next.push([x, y], [x + half, y], [x, y + half], [x + half, y + half]);
    }
    level = next;
  }
  return codes;
}

describe("an index tile", () => {
  const codes = new Array(1024).fill(WATER);
  // Column 163 and row 194 keep only their low five bits, 3 and 2, so this is place 2 * 32 + 3 =
  // 67.
  codes[childIndex(5 * 32 + 3, 6 * 32 + 2)] = SPLIT;
  // Split but without a hash in `tiles`, so it is read as UNKNOWN. Place 69 has a hash, which is
  // passed over because its code is LAND.
  codes[68] = SPLIT;
  codes[69] = LAND;
  const json = {
    v: 1,
    z: 6,
    x: 5,
    y: 6,
    cells: b64url(packed(codes)),
    tiles: { 67: "0123456789ab", 69: "0123456789ab" },
  };

  test("tells water, land and shores whose detail tile exists", () => {
    const index = parseIndex(JSON.stringify(json), 5, 6);
    expect([...(index?.codes.subarray(66, 70) ?? [])]).toEqual([WATER, SPLIT, UNKNOWN, LAND]);
    expect(index?.hashes).toEqual(new Map([[67, "0123456789ab"]]));
    expect(index?.release).toBe("");
  });

  test.each([
    ["no JSON", "{"],
    ["another place", JSON.stringify({ ...json, x: 4 })],
    ["255 bytes of codes", JSON.stringify({ ...json, cells: b64url(packed(codes.slice(4))) })],
    ["no codes", JSON.stringify({ ...json, cells: "§" })],
    ["no hashes", JSON.stringify({ ...json, tiles: null })],
  ])("is refused with %s", (_, text) => expect(parseIndex(text, 5, 6)).toBeUndefined());
});

describe("a detail tile", () => {
  /** Land west of the diagonal x = y, with cells on it undetermined. */
  const diagonal = detail(
    quadtree((x, y, size) => (x + size <= y ? LAND : x >= y + size ? WATER : size > 1 ? SPLIT : UNKNOWN)),
  );

  test("finds a node's children among thousands", () => {
    if (!diagonal) throw new Error("refused");
    let splits = 0;
    for (let node = 0; node < 4 * diagonal.bytes.length; node += 1) {
      // 97 shares no factor with 64, so the nodes tested fall at changing places within the blocks
      // that `rank` counts.
      if (node % 97 === 0) expect(splitsBefore(diagonal, node)).toBe(splits);
      const byte = diagonal.bytes[node >> 2] ?? 0;
      if (((byte >> (6 - 2 * (node & 3))) & 3) === SPLIT) splits += 1;
    }
    // Only squares on the diagonal split: 1 + 2 + 4 and so on up to 1024, over the eleven levels
    // above single cells.
    expect(splits).toBe(2047);
  });

  test("tells what a disc meets", () => {
    const meets = (cx: number, cy: number, r: number) => (diagonal ? discInTile(diagonal, cx, cy, r) : 0);
    expect([meets(500, 900, 100), meets(900, 500, 100)]).toEqual([MEETS_LAND, MEETS_WATER]);
    expect(meets(700.5, 700.5, 0)).toBe(MEETS_UNKNOWN);
    // The centre is about 14 cells from the diagonal, so a radius of 30 reaches both sides. The
    // mask drops the unknown bit, which cells on the diagonal may add before the walk stops.
    expect(meets(700, 720, 30) & (MEETS_LAND | MEETS_WATER)).toBe(MEETS_LAND | MEETS_WATER);
    expect(meets(-50, 100, 40)).toBe(0);
  });

  test("meets both sides on the line between them", () => {
    // The western children are land and the eastern water. A square at distance 0 counts as met
    // even with a radius of 0, so a point at x = 1024 touches both.
    const halves = detail([SPLIT, LAND, WATER, LAND, WATER]);
    expect(halves && discInTile(halves, SIDE / 2, 300, 0)).toBe(MEETS_LAND | MEETS_WATER);
  });

  // In the last case two split nodes call for 1 + 4 * 2 = 9 nodes, but one byte holds four.
  test.each([
    ["another depth", { ...HEAD, d: 10 }, [LAND]],
    ["no error", { ...HEAD, err: null }, [LAND]],
    ["too few nodes", HEAD, [SPLIT, LAND, SPLIT, LAND]],
  ])("is refused with %s", (_, head, codes) => expect(detail(codes, head)).toBeUndefined());
});

test("a disc's tiles go round the world and end at its edges", () => {
  const [cx, cy] = cellOf(84.99, 179.99);
  // Nearly 24,000 cells, or almost twelve tiles, which reaches over both the 180th meridian and
  // the map's northern edge.
  const r = 20_000 / cellM(84.99);
  const tiles = tilesOfDisc(cx, cy, r);
  expect(new Set(tiles.map(({ x }) => x))).toContain(0);
  expect(tiles.every(({ x, y, ox }) => y >= 0 && (ox - x) % 2048 === 0)).toBe(true);
  expect(cellM(0)).toBeCloseTo(9.5546, 3);
});
