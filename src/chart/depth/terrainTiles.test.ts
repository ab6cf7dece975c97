/*
 * Checks how tile bytes become centimetres and how a finer tile is cut from a coarser one, on made
 * tiles whose texels are set by column and row.
 */
import { expect, test } from "vitest";
import { depthTile } from "../../../test/made/madeChart.ts";
import { UNKNOWN } from "../depthCodes.ts";
import { decodeTerrainCm, decodeTileCm, E_MAX, intervalCm, subSquare } from "./terrainTiles.ts";

test("codes become centimetres, the greatest elevation at most", () => {
  const tile = depthTile((i, j) => (j === 0 ? [undefined, -1234, 0, 2_000_000][i] : i - 300), 1);
  const { values, allKnown } = decodeTileCm(tile, 1);
  expect([...values.slice(0, 5), allKnown]).toEqual([UNKNOWN, -1234, 0, E_MAX, UNKNOWN, false]);
  expect(values[256 + 7]).toBe(-293);
  expect([decodeTerrainCm(15, 66, 64, 1), decodeTerrainCm(255, 255, 255, 500)]).toEqual([0, E_MAX]);
  // The decoder reuses one array, so this call overwrites `values`; the checks on it have to come
  // first.
  expect(
    decodeTileCm(
      depthTile(() => -40, 20),
      20,
    ),
  ).toMatchObject({ allKnown: true });
  expect([intervalCm(0.1), intervalCm(0.29), intervalCm(1)]).toEqual([10, 29, 100]);
  // 0.1 cm rounds to 0, below the least of 1, and 12.5 cm is half a centimetre off.
  for (const interval of [0.001, 0.125])
    expect(() => intervalCm(interval)).toThrow(`tile interval ${interval} m is not`);
});

test("a finer tile is cut out of a coarser one, and looks repeated", () => {
  const coarse = depthTile((i, j) => (i === 255 ? undefined : 100 * j + i));
  const values = (k: number, x: number, y: number) => decodeTileCm(subSquare(coarse, k, x, y), 10).values;
  const child = values(2, 5, 6);
  // Column 5 % 4 = 1 and row 6 % 4 = 2 begin at texel (64, 128): 12,864, which steps of 10 cm make
  // 12,860.
  expect([child[0], child[3], child[4], child[4 * 256]]).toEqual([12_860, 12_860, 12_870, 12_960].map(Number));
  expect(values(1, 1, 0)[255]).toBe(UNKNOWN);
  expect([subSquare(coarse, 2, 5, 6)[3], subSquare(coarse, 12, 0, 0)[3]]).toEqual([253, 247]);
});
