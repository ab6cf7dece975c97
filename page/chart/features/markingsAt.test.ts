/*
 * Checks that a tap names what was found and adds the warning row when the answer is partial or
 * absent. A made source answers at once and a flat made map turns degrees into pixels, so neither
 * tiles nor a renderer are needed.
 */
import { expect, it } from "vitest";
import type { ChartedFeatures } from "../../../src/chart/marks/chartedFeatures.ts";
import { markingsAt } from "./markingsAt.ts";

const PX_DEG = 10_000;
/**
 * A pixel is 0.0001 degrees, and y grows southward as on a screen. The tap at 0, 0 falls right on
 * the buoy.
 */
const map = {
  getZoom: () => 14,
  project: ([lon, lat]: [number, number]) => ({ x: lon * PX_DEG, y: -lat * PX_DEG }),
  unproject: ([x, y]: [number, number]) => ({ lng: x / PX_DEG, lat: -y / PX_DEG }),
} as unknown as Parameters<typeof markingsAt>[1];

const buoy = {
  type: "Feature",
  id: "1",
  geometry: { type: "Point", coordinates: [0, 0] },
  properties: { cls: "buoy", src: "x", name: "Port" },
} as const;
const found = (covered: boolean): ChartedFeatures => ({
  ...{ official: [buoy], osm: [], seabed: [], covered, failures: [], failureReasons: {}, srcNames: new Map() },
});
const UNREAD = "Charted hazards here incomplete";

it.each([
  ["all that is charted", found(true), ["Port"]],
  ["a part of it", found(false), ["Port", UNREAD]],
  ["nothing", null, [UNREAD]],
])("a tap where %s could be read", async (_what, answer, names) => {
  const rows = await markingsAt({ featuresIn: async () => answer }, map, { lat: 0, lon: 0 }, 2);
  expect(rows.map(({ name, title }) => name || title)).toEqual(names);
});
