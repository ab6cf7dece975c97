/*
 * Checks RouteLayer against a made host, with no real map. One test feeds it the features that lie
 * under a finger and asks which leg is meant; the other counts how often it writes to the map
 * while the boat's end of a course shifts a little. Both go through addLayers first, because the
 * layer finds and draws nothing without a host.
 */
import { expect, test } from "vitest";
import { type LatLon, offsetMetres } from "../../../src/geo.ts";
import { madePlan } from "../../../test/made/madePlan.ts";
import type { ChartHost } from "../map/chartHost.ts";
import { RouteLayer } from "./routeLayer.ts";

test("a tap where several lines lie means the edited plan's own way, and an alternate only where it lies alone", () => {
  const leg = (route: string, to: string, alternate: boolean) => ({ properties: { route, from: "a", to, alternate } });
  let under = [leg("followed", "x", false), leg("edited", "m", true), leg("edited", "b", false)];
  // Reads the list at the time of the tap, so a shorter list below changes what the next tap
  // meets.
  const map = { on: () => {}, getLayer: () => ({}), queryRenderedFeatures: () => under };
  const layer = new RouteLayer();
  layer.addLayers({ map, addSource: () => {}, addLayer: () => {} } as unknown as ChartHost);
  const hit = () => layer.legAt({ x: 0, y: 0 }, "edited")?.to;
  expect(hit()).toBe("b");
  under = under.slice(0, 2);
  expect(hit()).toBe("m");
  under = under.slice(0, 1);
  expect(hit()).toBeUndefined();
});

const VIEW = [-30.1, 46.8, -29.9, 46.9];

test("while the boat swings at anchor, the course to the followed plan's next waypoint is drawn only where it moves by a pixel", () => {
  let drawn = 0;
  const layer = new RouteLayer();
  const host = {
    map: { on: () => {} },
    addSource: () => {},
    addLayer: () => {},
    metresPerPx: () => 2,
    viewBbox: () => VIEW,
  };
  layer.addLayers({ ...host, put: () => (drawn += 1) } as unknown as ChartHost);
  const route = madePlan();
  const here: LatLon = { lat: 46.83, lon: -30 };
  const drawnAt = (eastM: number) => {
    drawn = 0;
    const course = [offsetMetres(here, eastM, 0), { lat: 46.9, lon: -30 }] as const;
    layer.set([{ route, target: null, editing: false, selectedId: null, course }]);
    return drawn;
  };
  // The steps share one layer and are compared with the course last drawn. At 2 m to a pixel, 1.6
  // m is 0.8 pixel and stays; 2.4 m is 1.2 pixels and is drawn; 3 m is then just 0.3 pixel from
  // that.
  expect([0, 0.8, 1.6, 2.4, 3].map(drawnAt)).toEqual([1, 0, 0, 1, 0]);
});
