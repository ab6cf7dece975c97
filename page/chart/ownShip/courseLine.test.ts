import type { Map as MapRenderer } from "maplibre-gl";
import { expect, test } from "vitest";
import { bearing, distanceM } from "../../../src/geo.ts";
import { format } from "../../../src/i18n/en/format.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { pickPair } from "./courseLabels.ts";
import { clipRay, courseLineSegments, type MinuteTicks } from "./courseLine.ts";
import { outlineDistance } from "./hullOutline.ts";

useEnglish([format]);

// In the third case the ray has no eastward part and the box starts at 3, so it can never enter.
// In the last, both crossings are negative: from stays 0, to becomes -3, and the answer is null.
test.each([
  ["from within", [0, 1], [-5, -5, 5, 5], [0, 5]],
  ["from outside towards it", [1, 0], [3, -1, 5, 1], [3, 5]],
  ["past it", [0, 1], [3, -1, 5, 1], null],
  ["away from it", [-1, 0], [3, -1, 5, 1], null],
] as const)("a course %s", (_name, way, box, part) => {
  expect(clipRay(way, box)).toEqual(part);
});

/** A view of 0.1 degrees about a place, 1000 pixels wide. */
function view(lon: number, lat: number) {
  const bounds = {
    getWest: () => lon - 0.05,
    getEast: () => lon + 0.05,
    getSouth: () => lat - 0.03,
    getNorth: () => lat + 0.03,
  };
  // The world is 512 pixels wide at zoom 0 and doubles with each step, so 0.1 degrees over 1000
  // pixels needs a zoom of about 12.78.
  const zoom = Math.log2(360 / 0.1 / 512) + Math.log2(1000);
  return {
    getZoom: () => zoom,
    getBounds: () => bounds,
    transform: { width: 1000, height: 900 },
  } as unknown as MapRenderer;
}

function ticks() {
  const set: string[] = [];
  const labels: MinuteTicks = { pickMinutes: () => [5, 10], setTick: (_index, _segment, text) => set.push(text) };
  return { set, labels };
}

test("ticks mark where she will be, to starboard, once she moves", () => {
  const { set, labels } = ticks();
  // So near 180 degrees that the second tick, 900 m further east, comes out at about 180.002:
  // longitudes run on instead of wrapping.
  const at = { lon: 179.99, lat: 46.8 };
  const [line, first, second] = courseLineSegments(view(179.99, 46.8), at.lat, at.lon, 30, 3, labels);
  const place = ([lon = 0, lat = 0]: readonly number[]) => ({ lon, lat });
  expect(set).toEqual(["5 min", "10 min"]);
  expect(line?.[0].map((value) => value.toFixed(6))).toEqual(["179.990000", "46.800000"]);
  // At 3 m/s, 5 minutes make 900 m and 10 minutes 1800 m.
  for (const [tick, metres] of [
    [first, 900],
    [second, 1800],
  ] as const) {
    if (!tick) throw new Error("no tick");
    const [from, to] = tick.map(place);
    if (!from || !to) throw new Error("no tick");
    expect(Math.abs(distanceM(at, from) - metres)).toBeLessThan(5);
    // A course of 30 degrees plus 90 to starboard.
    expect(bearing(from.lat, from.lon, to.lat, to.lon)).toBeCloseTo(120, 0);
  }
  // The speed must exceed 0.15, so exactly 0.15 leaves the line without ticks.
  expect(courseLineSegments(view(179.99, 46.8), at.lat, at.lon, 30, 0.15, labels)).toHaveLength(1);
  // So far out that both ticks would stand on her.
  expect(courseLineSegments(view(179.99, 46.8), at.lat, at.lon, 30, 0.2, labels)).toHaveLength(1);
  // Outside the view, heading across it.
  expect(courseLineSegments(view(179.99, 46.8), at.lat, -179.9, 270, 0, labels)).toHaveLength(1);
  // Heading east from beyond the eastern edge, she has the whole view behind her, and not even the
  // line is left.
  expect(courseLineSegments(view(179.99, 46.8), at.lat, -179.9, 90, 0, labels)).toHaveLength(0);
});

test("the ticked minutes change only when they no longer serve", () => {
  expect([pickPair(60, 2), pickPair(10, 2), pickPair(8, 2), pickPair(4, 2), pickPair(0.0001, 2)]).toEqual([
    0, 2, 2, 4, 6,
  ]);
});

test("a point within an outline lies at no distance from it", () => {
  const square = [
    [0, 0],
    [10, 0],
    [10, 10],
    [0, 10],
  ] as const;
  // The second point is nearest to the corner at 10, 10: 3 across and 4 up make 5.
  expect([outlineDistance(square, 5, 5), outlineDistance(square, 13, 14), outlineDistance(square, -3, 5)]).toEqual([
    0, 5, 3,
  ]);
});
