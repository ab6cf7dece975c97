/*
 * Sends rasters through the encoders and back through the decoder, for terrain and for palettes,
 * and expects their cells to return unchanged. Further tests call the predictors alone, decode in
 * slices, and feed in payloads that are cut, malformed or damaged. The terrain arrays at the top
 * are shared, so changing one alters the payloads of several tests. For malformed and damaged
 * payloads the one error allowed is BlockCorrupt.
 */
import { describe, expect, test } from "vitest";
import { encodePalette } from "../../../standin/data/encoders/paletteEncoder.ts";
import { encodeTerrain, NO_VALUE } from "../../../standin/data/encoders/terrainEncoder.ts";
import { varint } from "../../../standin/data/encoders/varint.ts";
import { damagedBytes } from "../../../test/made/damagedBytes.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { letArraysGo } from "../../chart/depth/spareArrays.ts";
import { BlockCorrupt } from "./blockErrors.ts";
import { decodePayload, rasterSize } from "./rasterPayload.ts";
import { magnitudeContext, medPredictor, planarPredictor, TerrainDecode } from "./terrainPayload.ts";

/**
 * One generator serves `rough` and then `wild`, so a draw added between them changes the cells of
 * `wild`.
 */
const random = new SeededRandom(6);
const slope = Array.from({ length: 64 * 48 }, (_, i) => 95_000 + (i % 64) * 7 - Math.floor(i / 64) * 11);
const rough = slope.map((value) => value + random.whole(-300, 300));
/**
 * Columns 0 to 20 stay full; beyond them three cells in five are empty. As 64 is no multiple of 5,
 * the holes shift from row to row.
 */
const holed = rough.map((value, i) => (i % 64 > 20 && i % 5 < 3 ? NO_VALUE : value));
const wild = Array.from({ length: 64 * 48 }, () => random.whole(0, 2 ** 24 - 1));

/** The texels' values. */
function valuesOf(rgba: Uint8Array): number[] {
  // The offset and length are passed on because `rgba` may be a view into a larger buffer.
  const texels = new DataView(rgba.buffer, rgba.byteOffset, rgba.length);
  return Array.from({ length: rgba.length / 4 }, (_, i) => {
    const texel = texels.getUint32(4 * i);
    // Read big-endian, the value fills the upper three bytes and alpha the lowest: 95,000 is 1,
    // 115, 24, 255. Four zero bytes mean no value, which keeps a real 0 (0, 0, 0, 255) apart from
    // a hole. Another alpha gives NaN, which equals no expected cell.
    return texel === 0 ? NO_VALUE : (texel & 255) === 255 ? texel >>> 8 : Number.NaN;
  });
}

describe("terrain", () => {
  test.each([
    ["a slope", slope, false],
    ["a slope foretold by its plane", slope, true],
    ["a rough bed", rough, false],
    ["a bed with holes", holed, false],
    ["a bed with holes foretold by its plane", holed, true],
    ["the widest differences", wild, false],
  ])("%s comes back exactly", (_, cells, planar) => {
    const { width, height, rgba } = decodePayload("terrain", encodeTerrain(64, 48, cells, planar));
    expect([width, height]).toEqual([64, 48]);
    expect(valuesOf(rgba)).toEqual(cells);
  });

  test("rows in slices give the same as all at once", () => {
    const payload = encodeTerrain(64, 48, holed);
    const parts = new TerrainDecode(payload);
    // Of 48 rows the calls take 20, 20 and the last 8. Asking for more than remain is allowed, and
    // that call reports the end.
    expect([parts.rows(20), parts.rows(20), parts.rows(20)]).toEqual([false, false, true]);
    expect(parts.rgba()).toEqual(decodePayload("terrain", payload).rgba);
  });

  test("the predictors", () => {
    const cases = [
      [10, 20, 25],
      [10, 20, 5],
      [10, 20, 15],
      [2 ** 24 - 1, 20, 5],
      [1, 2, 9],
    ] as const;
    // With c at or above both neighbours the smaller is foretold, with c at or below both the
    // larger, and otherwise a + b - c: 10 + 20 - 15 = 15.
    expect(cases.map(([a, b, c]) => medPredictor(a, b, c))).toEqual([10, 20, 15, 2 ** 24 - 1, 1]);
    // Here a + b - c is held within 24 bits: 10 + 20 - 25 = 5, while 1 + 2 - 9 = -6 becomes 0.
    expect(cases.map(([a, b, c]) => planarPredictor(a, b, c))).toEqual([5, 25, 15, 2 ** 24 - 1, 0]);
    expect(magnitudeContext(1, 0, 0, 0)).toBe(0);
    expect(magnitudeContext(3, 3, 0, 0)).toBe(3);
    expect(magnitudeContext(2 ** 24, 0, 0, 0)).toBe(13);
  });

  test("a tile without values ends after its size, whatever its memory held before", () => {
    // Leaves an array of just the tile's length, 256 x 256 x 4 bytes, among the spare ones. If it
    // were reused without clearing, its sevens would break the check for zeros.
    letArraysGo([new Uint8Array(262_144).fill(7)]);
    const { rgba } = decodePayload("terrain", Uint8Array.from([1, ...varint(256), ...varint(256), 7, 7, 7]));
    expect(rgba.length).toBe(262_144);
    expect(rgba.every((byte) => byte === 0)).toBe(true);
  });

  test("only a flush of four bytes may be missing", () => {
    const payload = encodeTerrain(64, 48, wild);
    expect(valuesOf(decodePayload("terrain", payload.slice(0, -1)).rgba)).toHaveLength(64 * 48);
    // Either message will do: the zeros read past the end may yield an impossible value before the
    // shortage is noticed.
    expect(() => decodePayload("terrain", payload.slice(0, -9))).toThrow(/terrain (payload short|value)/);
  });
});

describe("palette", () => {
  // The colours all differ, so a wrong index shows up as a wrong colour.
  const palette = Array.from({ length: 300 }, (_, i) => (0xff000000 + i * 257) >>> 0);
  const cells = (colours: number) => Array.from({ length: 40 * 30 }, (_, i) => (i % 3 ? i % colours : 0));

  // The counts take different paths: 1 fills the raster without a range decoder, 2 and 256 use
  // modelled indices, and 300 is above U_MODELLED, so its indices are raw numbers of 9 bits.
  test.each([1, 2, 256, 300])("a raster of %i colours comes back exactly", (colours) => {
    const drawn = cells(colours);
    const payload = encodePalette(40, 30, drawn, palette.slice(0, colours));
    const { rgba } = decodePayload("u32", payload);
    const view = new DataView(rgba.buffer);
    expect(drawn.map((_, i) => view.getUint32(4 * i, true))).toEqual(drawn.map((cell) => palette[cell]));
    expect(rasterSize("u32", payload)).toEqual({ width: 40, height: 30 });
  });
});

// Sizes below 128 take one byte, so `[2, 2, 5]` asks for five colours in four cells, and `[2, 2,
// 1, 0, 0]` holds two of the four bytes its colour needs. The byte 128 announces another byte that
// never comes.
test.each([
  ["terrain", [], "empty terrain payload"],
  ["terrain", [0, ...varint(255), ...varint(256)], "terrain size 255x256"],
  ["terrain", [0, ...varint(4098), 2], "terrain size 4098x2"],
  ["terrain", [4, 2, 2], "terrain flags 4"],
  ["terrain", [3, 2, 2], "terrain flags 3"],
  ["terrain", [0, 128], "varint cut short or too long"],
  ["terrain", [0, 255, 255, 255, 255, 255, 255, 255, 255, 1, 1], "varint cut short or too long"],
  ["u32", [2, 2, 5], "u32 tile 2x2, 5 values"],
  ["u32", [2, 2, 1, 0, 0], "u32 palette short"],
  ["bytes", [], "no raster codec bytes"],
])("%s payload refused: %j", (codec, bytes, why) => {
  expect(() => decodePayload(codec, Uint8Array.from(bytes))).toThrow(new BlockCorrupt(why));
});

test("a damaged payload is refused or gives a raster of its size, and nothing else", () => {
  const payloads = [
    ["terrain", encodeTerrain(64, 48, holed)],
    [
      "u32",
      encodePalette(
        40,
        30,
        Array.from({ length: 1200 }, (_, i) => (i * 7) % 300),
        new Array(300).fill(9),
      ),
    ],
  ] as const;
  for (const [codec, payload] of payloads) {
    for (const bytes of damagedBytes(payload.subarray())) {
      try {
        const size = rasterSize(codec, bytes);
        // Damage to the head can ask for a huge raster, so the size is looked at first and large
        // ones are skipped before memory is taken.
        if (size.width * size.height > 1e5) continue;
        expect(decodePayload(codec, bytes).rgba).toHaveLength(size.width * size.height * 4);
      } catch (error) {
        // A failed length check above lands here too; as its error is no BlockCorrupt, the test
        // still fails.
        expect(error).toBeInstanceOf(BlockCorrupt);
      }
    }
  }
});
