/*
 * Checks which charted bottom seabedNatureAt picks for the spot at 0, 0, from points and
 * rectangles laid out around it. An area that holds the spot comes first, at distance 0; otherwise
 * the nearest feature within reach counts.
 */
import { expect, test } from "vitest";
import type { ChartFeature } from "../features/feature.ts";
import type { Geometry, Position } from "../geojson.ts";
import { seabedNatureAt } from "./seabedNature.ts";

const seabed = (geometry: Geometry, nat: string, natq?: string): ChartFeature => ({
  ...{ type: "Feature", id: nat, geometry },
  properties: { cls: "seabed", src: "enc", nat, ...(natq !== undefined && { natq }) },
});
/** So many metres east of the spot at 0, 0. */
const sample = (eastM: number, nat: string, natq?: string) =>
  seabed({ type: "Point", coordinates: [eastM / 111_195, 0] }, nat, natq);
/** From `west` to the east of the spot, in degrees. */
const area = (west: number, east: number, nat: string) => {
  const corners: Position[] = [
    [west, -east],
    [east, -east],
    [east, east],
    [west, east],
    [west, -east],
  ];
  return seabed({ type: "Polygon", coordinates: [corners] }, nat);
};

const SAND = "4";
const MUD = "1";
const ROCK = "9";

// The last area begins 0.001° east, which is 111.195 m and rounds to 111.
test.each([
  ["the area about the spot, not the nearer sample", [sample(10, MUD), area(-1, 1, SAND)], [4], 0],
  ["the smaller of two areas", [area(-2, 2, MUD), area(-1, 1, SAND), area(-3, 3, ROCK)], [4], 0],
  ["the nearest sample", [sample(200, SAND), sample(-60, MUD), sample(90, ROCK)], [1], 60],
  ["the edge of an area beside the spot", [sample(400, SAND), area(0.001, 0.01, MUD)], [1], 111],
])("%s", (_, features, natures, distanceM) => {
  expect(seabedNatureAt(features, 0, 0)).toEqual({ natures, distanceM, qualifier: null });
});

test("one qualifier counts, several say nothing; what is far off, or of no kind, is no answer", () => {
  expect(seabedNatureAt([sample(3, "4,1", "1")], 0, 0)).toMatchObject({ natures: [4, 1], qualifier: 1 });
  expect(seabedNatureAt([sample(3, "4", "1,6")], 0, 0)).toMatchObject({ qualifier: null });
  // The first sample lies beyond the 500 m reach, the second has no codes.
  expect(seabedNatureAt([sample(600, SAND), sample(5, "")], 0, 0)).toBeNull();
});
