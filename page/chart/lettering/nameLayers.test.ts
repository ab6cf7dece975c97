/*
 * The tests check that labels of marks stay upright and in place as the chart turns, by evaluating
 * the layout with the style specification's own code, and that names across the date line are
 * found on the screen, with a map of a few stubbed methods.
 */
import { createExpression, latest } from "@maplibre/maplibre-gl-style-spec";
import type { Map as MapRenderer } from "maplibre-gl";
import { expect, test } from "vitest";
import { DEG } from "../../../src/geo.ts";
import { markLabelTurn, namesOnScreen } from "./nameLayers.ts";

interface Evaluated {
  evaluate(globals: object, feature: object): [number, number];
}

// Both sides of each limit: 90 is not turned over, -90 is.
test.each([0, 75, 90, 105, 180, -180, -105, -90, -75])(
  "on a chart turned by %i° a mark's label reads upright and stays where it was placed",
  (bearing) => {
    const { "text-offset": offset, "text-rotate": turn, ...layout } = markLabelTurn(bearing);
    expect(layout).toEqual({ "text-rotation-alignment": "map" });
    // At 90 degrees the cosine is zero but for rounding, which may fall just below it.
    expect(Math.cos((Number(turn) - bearing) * DEG)).toBeGreaterThan(-1e-9);
    const { value } = createExpression(offset, latest.layout_symbol["text-offset"]) as { value: Evaluated };
    const [dx, dy] = value.evaluate({ zoom: 13 }, { type: 1, properties: { _dx: 3, _dy: -1 } });
    // The renderer turns the offset with the text.
    const sign = Math.cos(Number(turn) * DEG);
    // Turned by 180 the offset comes out as [-3, 1], and the sign of -1 brings it back.
    expect([dx * sign, dy * sign]).toEqual([3, -1]);
  },
);

test("a name on the other side of the date line is in sight where it stands", () => {
  const name = (text: string, lon: number) => ({
    geometry: { type: "Point", coordinates: [lon, 0] },
    properties: { name: text, cls: "island" },
  });
  const map = {
    ...{ getCenter: () => ({ lng: -179.95 }), getCanvas: () => ({ clientWidth: 800, clientHeight: 600 }) },
    ...{ getSource: () => ({}), querySourceFeatures: () => [name("Taveuni", 179.95), name("Cikobia", -179.9)] },
    // Taken as it is, 179.95 would lie some 360,000 px to the right. Counted as -180.05 it stands
    // 100 px left of the middle, at 300.
    project: ([lng = 0]) => ({ x: 400 + (lng + 179.95) * 1000, y: 300 }),
  };
  const seen = namesOnScreen(map as unknown as MapRenderer, true).map(({ name, x }) => [name, Math.round(x)]);
  expect(seen).toEqual([
    ["Taveuni", 300],
    ["Cikobia", 450],
  ]);
});
