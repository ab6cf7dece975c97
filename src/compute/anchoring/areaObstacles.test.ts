/*
 * Builds small chart features in metres around one point and checks which of them become
 * obstacles, how wide a margin each gets, and how far off its edge lies. The point sits just west
 * of the antimeridian, so the shapes to its east have longitudes of the other sign.
 */
import { expect, test } from "vitest";
import type { ChartFeature, Properties } from "../../data/features/feature.ts";
import type { Geometry } from "../../data/geojson.ts";
import { offsetMetres } from "../../geo.ts";
import { type AreaObstacle, noAnchorAreas, structureDistanceM, structuresAndLanes } from "./areaObstacles.ts";
import { noRoomWords } from "./structureKinds.ts";

const HERE = { lon: 179.9999, lat: 46.83 };
/**
 * Longitudes past 180 are brought back to the negative side, as chart data would have them.
 */
const at = (east: number, north: number): [number, number] => {
  const { lon, lat } = offsetMetres(HERE, east, north);
  return [lon > 180 ? lon - 360 : lon, lat];
};
/**
 * Passes 5 m north of `HERE` and runs over the antimeridian.
 */
const LINE: Geometry = { type: "LineString", coordinates: [at(-100, 5), at(100, 5)] };
/**
 * Its near edge is 10 m east of `HERE`, already beyond the antimeridian.
 */
const RING: Geometry = {
  type: "Polygon",
  coordinates: [[at(10, -20), at(50, -20), at(50, 20), at(10, 20), at(10, -20)]],
};

/**
 * The given properties are spread last, so they can replace the class and the source.
 */
const feature = (cls: string, geometry: Geometry, properties: Properties = {}): ChartFeature => ({
  type: "Feature",
  id: 1,
  properties: { cls, src: "osm", ...properties },
  geometry,
});
const layers = (...osm: ChartFeature[]) => ({ official: [], osm });

test("boats keep farther from cables than from other areas where nobody anchors", () => {
  // Four go in and two come out: a cable made only of points has no line or ring to keep clear of,
  // and one without `noAnchor` forbids nothing.
  const areas = noAnchorAreas(
    layers(
      feature("cable", LINE, { noAnchor: true }),
      feature("restricted_area", RING, { noAnchor: true }),
      feature("cable", { type: "MultiPoint", coordinates: [at(0, 0)] }, { noAnchor: true }),
      feature("cable", LINE),
    ),
  );
  expect(areas.map(({ cls, bufferM, rings, lines }) => [cls, bufferM, rings.length, lines.length])).toEqual([
    ["cable", 30, 0, 1],
    ["restricted_area", 10, 1, 0],
  ]);
});

test("structures have their width, or the usual one of their kind", () => {
  // The margin is half the width: 12 m gives 6. A negative or absurd width falls back to that of
  // the kind, 0.3 for a pile, and the rock yields no row.
  const made = structuresAndLanes(
    layers(
      feature("structure", LINE, { cat: "pier" }),
      feature("structure", LINE, { cat: "pier", width: 12 }),
      feature("structure", LINE, { cat: "pile", width: -1 }),
      feature("structure", LINE, { cat: "pile", width: 1e9 }),
      feature("structure", LINE, { cat: "floating_dock" }),
      feature("structure", LINE),
      feature("fairway", RING),
      feature("rock", LINE),
    ),
  );
  expect(made.map((row) => [row.label, row.bufferM, noRoomWords(row)])).toEqual([
    ["Pier", 1.5, "No room to swing clear of the pier"],
    ["Pier", 6, "No room to swing clear of the pier"],
    ["Pile", 0.3, "No room to swing clear of the pile"],
    ["Pile", 0.3, "No room to swing clear of the pile"],
    ["Floating dock", 1.5, "No room to swing clear of the harbour structure"],
    ["Harbour structure", 1.5, "No room to swing clear of the harbour structure"],
    ["Channel", 0, "No room to swing clear of the channel"],
  ]);
});

test("the distance to a structure counts from its edge, across the antimeridian too", () => {
  const distance = (geometry: Geometry, properties: Properties, east = 0) => {
    const [made] = structuresAndLanes(layers(feature("structure", geometry, properties)));
    const [lon, lat] = at(east, 0);
    return structureDistanceM(made as AreaObstacle, lon, lat);
  };
  // The line is 5 m off and the usual pier reaches 1.5 m from it, which leaves 3.5.
  expect(distance(LINE, { cat: "pier" })).toBeCloseTo(3.5, 2);
  // Half of 30 m reaches beyond the point, and the distance stops at 0 instead of going negative.
  expect(distance(LINE, { cat: "pier", width: 30 })).toBe(0);
  expect(distance(RING, { cat: "breakwater" })).toBeCloseTo(10, 2);
  // Thirty metres east lies inside the ring.
  expect(distance(RING, { cat: "breakwater" }, 30)).toBe(0);
  expect(distance({ type: "Point", coordinates: at(0, 7) }, { cat: "dolphin" })).toBeCloseTo(6, 2);
});
