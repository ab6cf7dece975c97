// Depth tiles to centimetres, beside plain code; and the depths of a heat map's grid, from tiles at hand to its cells.
import { bench, describe } from "vitest";
import { coverTile, depthTile, madeRegistry, officialRow, surveyRow } from "../../../test/made/madeChart.ts";
import { gridElevations, planGrid } from "../../compute/depthWindow/gridPlan.ts";
import { tileBoundsAt } from "../../geo.ts";
import { UNKNOWN } from "../depthCodes.ts";
import { chartReads } from "../frame/frameReads.ts";
import { buildDepthMosaics } from "./depthBuild.ts";
import { decodeTerrainCm, decodeTileCm, type TileBytes } from "./terrainTiles.ts";

/**
 * Values run from -3000 to 1990 cm in steps of 10. The shift by n gives the tiles different
 * contents, so that no loop sees one tile 60 times over.
 */
const slopes = Array.from({ length: 60 }, (_, n) => depthTile((i, j) => -3000 + 10 * ((i * j + n) % 500)));

/**
 * The baseline makes a small view for each texel and grows a list, and gives UNKNOWN where alpha
 * is 0.
 */
function plainly(bytes: TileBytes): number[] {
  const values: number[] = [];
  for (let i = 0; i < bytes.length; i += 4) {
    const [red = 0, green = 0, blue = 0, alpha] = bytes.subarray(i, i + 4);
    values.push(alpha === 0 ? UNKNOWN : decodeTerrainCm(red, green, blue, 10));
  }
  return values;
}

describe("60 tiles to centimetres", () => {
  bench("decoded", () => {
    for (const tile of slopes) decodeTileCm(tile, 10);
  });
  bench("in plain code", () => {
    for (const tile of slopes) plainly(tile);
  });
});

describe("a grid of 1024 x 1024 cells over 16 tiles, a quarter of them under an official chart", () => {
  const registry = madeRegistry([
    surveyRow([9, 213, 180], { maxzoom: 13 }),
    officialRow([12, 1706, 1443], 1, { maxzoom: 13 }),
  ]);
  // 1024 cells across one tile of zoom 11 make 4 x 4 tiles of zoom 13. The official row has one of
  // the four tiles of zoom 12 below it, hence the quarter.
  const plan = planGrid(registry, { bbox: tileBoundsAt(11, 853, 721), width: 1024, height: 1024 });
  const covered = coverTile((i, j) => (i + j) % 97 > 5);
  // The cover leaves diagonal stripes open, 6 texels in every 97, so the build meets both covered
  // and open ground.
  const tiles = new Map(
    [...chartReads(registry, plan.data).keys()].map((url, n): [string, TileBytes] => [
      url,
      url.includes("-cover") ? covered : (slopes[n % slopes.length] ?? covered),
    ]),
  );
  // Built once outside the benches, so that the last one times the sampling alone.
  const { mosaics } = buildDepthMosaics(registry, plan.data, tiles);
  bench("planned", () => {
    planGrid(registry, { bbox: tileBoundsAt(11, 853, 721), width: 1024, height: 1024 });
  });
  bench("built", () => {
    buildDepthMosaics(registry, plan.data, tiles);
  });
  bench("sampled at each cell", () => {
    gridElevations(plan, mosaics);
  });
});
