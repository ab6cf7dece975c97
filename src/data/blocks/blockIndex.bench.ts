// Which block holds a tile, over random tiles of a release, beside a plain map that is asked zoom by zoom.
import { bench, describe } from "vitest";
import { hashOf, MANIFEST } from "../../../test/made/madeRelease.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { BlockIndex } from "./blockIndex.ts";
import type { BlockEntry } from "./indexFile.ts";
import { parseBlockManifest } from "./releaseManifest.ts";

/**
 * Each row is the first and last zoom of a band, then the zoom of its extent tiles. No two bands
 * share a zoom, so a tile has one block at most.
 */
const BANDS = [
  [5, 6, 5],
  [7, 8, 7],
  [9, 10, 9],
] as const;
const KEYS = 100_000;

const blocks: BlockEntry[] = [];
// Steps of 2 in x and y fill a quarter of the extent tiles: 256 + 4096 + 65536 = 69888 blocks.
// Tiles in the gaps make both lookups pay for a miss.
for (const [min, max, extent] of BANDS) {
  for (let x = 0; x < 2 ** extent; x += 2) {
    for (let y = 0; y < 2 ** extent; y += 2) {
      const id = hashOf(blocks.length);
      const file = { id, url: "", bytes: 1, size: 1, sha256: id, cadence: "water", subject: "public" } as const;
      blocks.push({ ...file, band: [min, max], sources: ["base"], tile: [extent, x, y] });
    }
  }
}
const index = new BlockIndex(parseBlockManifest(MANIFEST, ""));
index.add(blocks);
const plain = new Map(blocks.map((block) => [`base/${block.tile.join("/")}`, block]));

/**
 * A fixed seed, so that each run asks for the same tiles.
 */
const random = new SeededRandom(1);
const keys = Array.from({ length: KEYS }, () => {
  const z = random.whole(5, 10);
  return { source: "base", z, x: random.whole(0, 2 ** z - 1), y: random.whole(0, 2 ** z - 1) };
});

describe(`${KEYS} tiles among ${blocks.length} blocks`, () => {
  bench("blockFor", () => {
    for (const key of keys) index.blockFor(key);
  });
  bench("a map of texts", () => {
    for (const { source, z, x, y } of keys) {
      for (let extent = z; extent >= 0; extent -= 1) {
        const block = plain.get(`${source}/${extent}/${x >> (z - extent)}/${y >> (z - extent)}`);
        // A block found above the tile need not hold its zoom: at zoom 9 one of extent 7 ends at
        // zoom 8, and the search goes on.
        if (block && block.band[0] <= z && z <= block.band[1]) break;
      }
    }
  });
});
