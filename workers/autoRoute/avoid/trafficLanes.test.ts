/*
 * Builds one small traffic scheme of parallel west-east strips and runs it through `trafficAreas`,
 * then prices steps through the resulting areas with `TrafficPrices`.
 */
import { expect, test } from "vitest";
import type { ChartFeature } from "../../../src/data/features/feature.ts";
import { type LatLon, offsetMetres } from "../../../src/geo.ts";
import { CellScale } from "../search/cellScale.ts";
import { cellAt } from "../search/cellSearch.ts";
import { TrafficPrices, trafficAreas } from "./trafficLanes.ts";

const ROOT: LatLon = { lat: 46.6, lon: -30 };

/** A strip from west to east, between two distances north of the root. */
function strip(id: string, cls: string, [south, north]: readonly [number, number], rest: object): ChartFeature {
  // All strips share their west and east ends, so the corner-to-corner comparison in
  // `trafficAreas` gives the plain gap between two strips.
  const corners = [
    [-5000, south],
    [5000, south],
    [5000, north],
    [-5000, north],
  ] as const;
  const ring = corners.map(([east, up]) => {
    const { lon, lat } = offsetMetres(ROOT, east, up);
    return [lon, lat] as const;
  });
  const properties = { cls, src: "chart", ...rest };
  return { type: "Feature", id, properties, geometry: { type: "Polygon", coordinates: [ring] } };
}

const SCHEME = [
  strip("zone", "tss_zone", [-300, 400], { cat: "separation" }),
  strip("westward", "tss_lane", [500, 2500], { ori: 270 }),
  strip("eastward", "tss_lane", [-2500, -300], { ori: 90 }),
  strip("unknown", "tss_lane", [4000, 5000], {}),
];

test("a zone has the traffic of the nearest lane, and one without a lane is left out", () => {
  const areas = trafficAreas(SCHEME).map(({ kind, ori }) => [kind, ori]);
  // The zone touches the eastward lane at -300 but is 100 m from the westward one, so it takes 90.
  // Lanes come before zones, and the lane without `ori` is dropped.
  expect(areas).toEqual([
    ["lane", 270],
    ["lane", 90],
    ["separation", 90],
  ]);
  expect(trafficAreas(SCHEME.slice(0, 1))).toEqual([]);
});

test("with the traffic and straight across costs nothing more, against it and along the zone much", () => {
  const scale = new CellScale(12, ROOT);
  const prices = new TrafficPrices(trafficAreas(SCHEME), scale);
  const going = (north: number, dx: number, dy: number) => {
    const { column, row } = cellAt(scale.cellOf(offsetMetres(ROOT, 0, north)));
    return Math.round(prices.at(column, row, dx, dy));
  };
  // Rows grow to the south, so a step south has a positive dy.
  const [west, east, south] = [
    [-1, 0],
    [1, 0],
    [0, 1],
  ] as const;
  const costs = [1500, 50, -1400, 3200].map((north) => [west, east, south].map(([dx, dy]) => going(north, dx, dy)));
  // At 1500 traffic goes west, so east costs 1 + 9 = 10. At 50, in the zone, both ways along cost
  // 10. 3200 lies between strips, in open water.
  expect(costs).toEqual([
    [1, 10, 1],
    [10, 10, 1],
    [10, 1, 1],
    [1, 1, 1],
  ]);
});
