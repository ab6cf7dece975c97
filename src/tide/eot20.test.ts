/*
 * Follows the way from tide grid to tide model: the zoom from the manifest, a tile from its header
 * and bytes, the constants nearest a place, and the model made of them. Tiles are built in memory
 * from one small header. The model gets ready-made samples instead, so its cases do not depend on
 * the grid.
 */
import { describe, expect, it } from "vitest";
import { eot20Zoom, parseEot20Tile, sampleEot20, tileFor } from "./eot20.ts";
import { globalModel } from "./globalModel.ts";

const HEADER = { lon0: -10, lat0: 50, dlon: 0.125, dlat: 0.125, nlon: 20, nlat: 20, constituents: ["M2", "M4"] };

/** A grid of land with water in the given cells, by row and column. */
function tile(wet: readonly (readonly [row: number, col: number, H: number])[]) {
  // Four floats a cell: amplitude and phase of M2, then of M4. M4 gets no amplitude even in water,
  // so a sample must leave it out.
  const floats = new Float32Array(20 * 20 * 4).fill(Number.NaN);
  for (const [row, col, H] of wet) floats.set([H, 90, Number.NaN, 0], (row * 20 + col) * 4);
  // One byte off the start, as bytes out of a larger buffer may lie.
  const bytes = new Uint8Array(floats.byteLength + 1);
  bytes.set(new Uint8Array(floats.buffer), 1);
  // A Float32Array cannot start at an odd offset, so the parser has to copy these bytes first.
  return parseEot20Tile("8/1/2", JSON.stringify(HEADER), bytes.subarray(1));
}
const at = (row: number, col: number) => [-10 + col * 0.125, 50 - row * 0.125] as const;

describe("the manifest", () => {
  const good = { format: "quillomarn-eot20-tiles", schema: 1, block_zoom: 8 };

  it("tells the zoom", () => expect(eot20Zoom(good)).toBe(8));

  it.each([
    [null, "EOT20: the tide model is not in the chart release"],
    [{ ...good, schema: 2 }, "EOT20 manifest invalid: unsupported format quillomarn-eot20-tiles/2"],
    [[], "EOT20 manifest invalid: unsupported format undefined/undefined"],
    [{ ...good, block_zoom: 13 }, "EOT20 manifest invalid: block_zoom 13"],
    [{ ...good, block_zoom: "8" }, "EOT20 manifest invalid: block_zoom 8"],
  ])("is refused: %j", (manifest, message) => expect(() => eot20Zoom(manifest)).toThrow(message));
});

describe("a tile", () => {
  // Each case hands over 6396 bytes, so the size is seen to be checked last. Two negative counts
  // multiply to the right 400 cells and must be refused one by one.
  it.each([
    ["{", "EOT20 8/1/2 is not JSON"],
    ["null", "EOT20 8/1/2: its header is not a tile's"],
    [JSON.stringify({ ...HEADER, dlon: 0 }), "EOT20 8/1/2: its header is not a tile's"],
    [JSON.stringify({ ...HEADER, nlat: -20, nlon: -20 }), "EOT20 8/1/2: its header is not a tile's"],
    [JSON.stringify({ ...HEADER, constituents: ["M2", 2] }), "EOT20 8/1/2: its header is not a tile's"],
    [JSON.stringify(HEADER), "EOT20 8/1/2: 6396 grid bytes, not 6400"],
  ])("is refused: %s", (header, message) =>
    expect(() => parseEot20Tile("8/1/2", header, new Uint8Array(6396))).toThrow(message),
  );

  it("gives the constants of the nearest water, the north-west first, without constituents that are not there", () => {
    const both = tile([
      [8, 8, 1],
      [12, 12, 2],
    ]);
    // Both waters lie in the ring two cells off, and row 8 is scanned before row 12. Two cells are
    // not yet far, hence farM 0.
    expect(sampleEot20(both, ...at(10, 10))).toEqual({
      cons: [{ name: "M2", H: 1, g: 90, nodal: "moment" }],
      z0est: 1,
      farM: 0,
    });
    expect(sampleEot20(both, ...at(12, 11))?.z0est).toBe(2);
  });

  it("reaches six cells and no further, and tells how far off it is taken when that is far", () => {
    const far = tile([[3, 10, 1]]);
    // 2, 3 and 6 cells away: 3 * 0.125 degrees of latitude are about 42 km, 6 about 83 km.
    const farKm = [5, 6, 9].map((row) => Math.round((sampleEot20(far, ...at(row, 10))?.farM ?? Number.NaN) / 1000));
    expect(farKm).toEqual([0, 42, 83]);
    expect(sampleEot20(far, ...at(10, 10))).toBeNull();
    // Column -7 is off the grid. Without a check of columns, row 4 and column -10 would give cell
    // 4 * 20 - 10 = 70, the wet one at row 3, column 10.
    expect(sampleEot20(far, ...at(3, -7))).toBeNull();
  });
});

it("finds a place's tile across the antimeridian and beyond the last row", () => {
  expect(tileFor(180, 0, 3)).toEqual({ x: 0, y: 4 });
  expect(tileFor(179.99, -90, 3)).toEqual({ x: 7, y: 7 });
});

describe("the model at a place", () => {
  const sample = { cons: [{ name: "M2", H: 1, g: 0, nodal: "moment" }], z0est: 1.3, farM: 42 } as const;
  // The port at Dover offers 3.7 and the smaller value wins: 3.7 against 4.2, but 1.3 against 3.7.
  it.each([
    ["near Dover", 1.4, 51.1, { ...sample, z0est: 4.2 }, { kind: "harmonic", z0: 3.7, datum: "LAT" }],
    ["where Dover lies round a headland", 1.4, 51.1, sample, { kind: "harmonic", z0: 1.3 }],
    ["far from every port", -20, 45, sample, { kind: "harmonic", z0: 1.3, origin: { station: null, distanceM: 42 } }],
    ["near Dover without water in the grid", 1.4, 51.1, null, { kind: "uk-envelope", z0: 3.7 }],
    ["inland and far from every port", 15, 50, null, null],
  ])("%s", (_, lon, lat, cell, model) => {
    const found = globalModel(lon, lat, cell);
    if (model) expect(found).toMatchObject(model);
    else expect(found).toBeNull();
  });
});
