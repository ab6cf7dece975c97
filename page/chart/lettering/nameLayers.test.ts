import type { Map as MapRenderer } from "maplibre-gl";
import { expect, test } from "vitest";
import { namesOnScreen } from "./nameLayers.ts";

test("a name on the other side of the date line is in sight where it stands", () => {
  const name = (text: string, lon: number) => ({
    geometry: { type: "Point", coordinates: [lon, 0] },
    properties: { name: text, cls: "island" },
  });
  const map = {
    ...{ getCenter: () => ({ lng: -179.95 }), getCanvas: () => ({ clientWidth: 800, clientHeight: 600 }) },
    ...{ getSource: () => ({}), querySourceFeatures: () => [name("Taveuni", 179.95), name("Cikobia", -179.9)] },
    project: ([lng = 0]) => ({ x: 400 + (lng + 179.95) * 1000, y: 300 }),
  };
  const seen = namesOnScreen(map as unknown as MapRenderer, true).map(({ name, x }) => [name, Math.round(x)]);
  expect(seen).toEqual([
    ["Taveuni", 300],
    ["Cikobia", 450],
  ]);
});
