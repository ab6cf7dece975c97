import { expect, test } from "vitest";
import type { ChartHost } from "../map/chartHost.ts";
import { OrnamentLayers } from "./ornamentLayers.ts";

test("no lines are left that meet in nothing while the rose gives way", () => {
  const paint = new Map<string, unknown>();
  const map = {
    getLayer: () => ({}),
    getPaintProperty: () => undefined,
    setPaintProperty: (id: string, name: string, value: unknown) => paint.set(`${id} ${name}`, value),
  };
  const layers = new OrnamentLayers();
  layers.addLayers({ map, addSource: () => {}, addLayer: () => {}, put: () => {} } as unknown as ChartHost);
  const shown = () => ["ornament-rose icon-opacity", "rhumb-lines line-opacity"].map((name) => paint.get(name));
  layers.setFaded(true);
  expect(shown()).toEqual([0, 0]);
  layers.setFaded(false);
  expect(shown()).toEqual([1, 1]);
});
