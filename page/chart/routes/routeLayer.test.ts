import { expect, test } from "vitest";
import type { ChartHost } from "../map/chartHost.ts";
import { RouteLayer } from "./routeLayer.ts";

test("a tap where several lines lie means the edited plan's own way, and an alternate only where it lies alone", () => {
  const leg = (route: string, to: string, alternate: boolean) => ({ properties: { route, from: "a", to, alternate } });
  let under = [leg("followed", "x", false), leg("edited", "m", true), leg("edited", "b", false)];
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
