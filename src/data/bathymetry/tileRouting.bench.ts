// Routes of random depth tiles under a registry of the size of the real one, beside forming their addresses alone.
import { bench, describe } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import type { BathyRegistry } from "./registry.ts";
import { routeTileMaybe, tileUrlMaybe } from "./tileRouting.ts";

const KEYS = 100_000;
const random = new SeededRandom(1);
const layers = { depth: "survey-0123456789ab.pmtiles/{z}/{x}/{y}.png", uncertainty: "sigma/{z}/{x}/{y}.png" };
const registry: BathyRegistry = {
  interval: 0.1,
  baseInterval: 1,
  layers,
  baseLayers: layers,
  minzoom: 0,
  maxzoom: 14,
  baseMaxzoom: 8,
  regions: Array.from({ length: 60 }, (_, i) => {
    // West is at most 170 and the width at most 10, so no row reaches past 180°.
    const [west, south] = [random.between(-180, 170), random.between(-70, 65)];
    const bounds = [west, south, west + random.between(1, 10), south + random.between(1, 5)] as const;
    return { id: `row ${i}`, sourceType: "sdb", bounds, maxzoom: random.whole(10, 14), complete: false };
  }),
  datum: "MSL",
  attribution: "",
};
/**
 * Drawn before the timing starts. Zooms 6 to 8 lie within the base layer and skip the search
 * through the rows; from 9 on, a tile goes through `regionForTile` at least once.
 */
const keys = Array.from({ length: KEYS }, () => {
  const z = random.whole(6, 14);
  return [z, random.whole(0, 2 ** z - 1), random.whole(0, 2 ** z - 1)] as const;
});

describe(`${KEYS} depth tiles under ${registry.regions.length} rows`, () => {
  bench("routeTileMaybe", () => {
    for (const [z, x, y] of keys) routeTileMaybe(registry, "depth", z, x, y);
  });
  // With a null row nothing is searched, so the gap between the two results is mostly the cost of
  // finding the row, plus a second address for the fallback under these incomplete rows.
  bench("their addresses alone", () => {
    for (const [z, x, y] of keys) tileUrlMaybe(registry, "depth", z, x, y, null);
  });
});
