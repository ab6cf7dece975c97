// Land or water under points all over the world, on coastlines of thousands of points.
import { createRequire } from "node:module";
import { feature } from "topojson-client";
import type { GeometryCollection, Topology } from "topojson-specification";
import { bench, describe } from "vitest";
import { SeededRandom } from "../test/made/seededRandom.ts";
import { type PolygonSet, pointInRing, polysHold, preparePolys } from "./rings.ts";

const atlas: Topology<{ land: GeometryCollection }> = createRequire(import.meta.url)("world-atlas/land-10m.json");
/**
 * Polygons of all multipolygons go into one list; geometry of another type is dropped.
 */
const land = feature(atlas, atlas.objects.land).features.flatMap(({ geometry }) =>
  geometry.type === "MultiPolygon" ? geometry.coordinates : [],
) as unknown as PolygonSet;

/**
 * The fixed seed gives the same points on each run, so timings stay comparable.
 */
const random = new SeededRandom(1);
const points = Array.from({ length: 100 }, () => [random.between(-180, 180), random.between(-80, 80)] as const);

// Flattening by two levels, polygons and rings, leaves the single points to count.
describe(`${points.length} points on ${land.flat(2).length} points of coast`, () => {
  bench("with runs", () => {
    for (const [x, y] of points) polysHold(land, x, y);
  });
  bench("every edge looked at", () => {
    // An odd count of rings around the point means land: inside an outer ring and one hole makes
    // 2, so water.
    for (const [x, y] of points) land.some((rings) => rings.filter((ring) => pointInRing(x, y, ring)).length % 2 === 1);
  });
});

bench("made ready, once for each set", () => {
  preparePolys(land);
});
