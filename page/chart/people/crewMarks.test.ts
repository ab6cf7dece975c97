/*
 * Places one crew device at the middle of the screen with a vessel 25 pixels below it, then reads
 * the label that CrewMarks hands to the host. An anchor of "left" means that the text runs to the
 * right of the device, clear of the box kept about the vessel.
 */
import type { FeatureCollection } from "geojson";
import { expect, test } from "vitest";
import type { ChartHost } from "../map/chartHost.ts";
import { CrewMarks } from "./crewMarks.ts";

test("the name of a device of the crew does not cover a vessel that passes below it", () => {
  const drawn = new Map<string, FeatureCollection>();
  const transform = { width: 400, height: 400 };
  const map = {
    ...{ on: () => {}, getZoom: () => 14, getBearing: () => 0 },
    ...{ transform, getCenter: () => ({ lng: 0 }), project: () => ({ x: 200, y: 200 }) },
  };
  const host = {
    ...{ map, addSource: () => {}, addLayer: () => {}, labelObstacles: () => [] },
    put: (id: string, data: FeatureCollection) => drawn.set(id, data),
    vesselPoints: () => [{ x: 200, y: 225 }],
  };
  const marks = new CrewMarks();
  marks.addLayers(host as unknown as ChartHost);
  marks.setPeers([{ lon: 0, lat: 0, heading: null, name: "Ada", ageText: "", stale: false }]);
  expect(drawn.get("peer-label-src")?.features[0]?.properties?.anchor).toBe("left");
});
