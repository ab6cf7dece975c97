// A depth tile from its payload to texels, beside the same texels deflated.
import { deflateSync, inflateSync } from "fflate";
import { bench, describe } from "vitest";
import { encodeTerrain } from "../../../standin/data/encoders/terrainEncoder.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { TerrainDecode, terrainPixels } from "./terrainPayload.ts";

const random = new SeededRandom(1);
/** Codes of 10 cm: a bed of gentle hills, rough by a metre. */
const bed = Array.from({ length: 65_536 }, (_, i) => {
  const [x, y] = [i % 256, i >> 8];
  return Math.round(95_500 + 80 * Math.sin(x / 40) * Math.cos(y / 33) + random.between(-5, 5));
});
const payload = encodeTerrain(256, 256, bed);
const deflated = deflateSync(terrainPixels(payload).rgba);

describe(`a tile of 256 × 256 depths, ${payload.length} bytes`, () => {
  bench("decoded whole", () => {
    terrainPixels(payload);
  });
  bench("its first 96 rows: one unit of the core's work", () => {
    new TerrainDecode(payload).rows(96);
  });
  bench(`inflated from ${deflated.length} bytes`, () => {
    inflateSync(deflated);
  });
});
