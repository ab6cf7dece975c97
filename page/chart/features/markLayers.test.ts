/*
 * Runs the filter made by isClearOf through the style library's own evaluator, without a map. Each
 * case sets one point due north of a fixed anchor, writes it in tile units and expects the filter
 * to keep or drop it.
 */
import { featureFilter } from "@maplibre/maplibre-gl-style-spec";
import { expect, test } from "vitest";
import { toWorldPixels } from "../../../src/chart/shapes/worldPixels.ts";
import { isClearOf } from "./markLayers.ts";

const TILE = { z: 14, x: 8192, y: 8192 } as const;
const UNITS = 8192;
const M_PER_DEG = 111_200;
const ANCHOR = { lat: -0.01, lon: 0.01 };

test.each([
  { cls: "anchorage", offM: 25, isShown: false },
  { cls: "anchorage", offM: 90, isShown: true },
  { limit: "anchor", offM: 25, isShown: false },
  { limit: "noanchor", offM: 25, isShown: true },
  { cls: "wreck", offM: 25, isShown: true },
  { cls: "buoy", offM: 25, isShown: true },
  // So far out the boat's anchor covers more than her circle.
  { cls: "anchorage", offM: 90, zoom: 12, isShown: false },
])(
  "in the anchor's circle no charted anchor is taken for the boat's own: %o",
  ({ offM, isShown, zoom = 16, ...properties }) => {
    const { filter } = featureFilter(["all", isClearOf({ ...ANCHOR, radiusM: 60, halfPx: 20 })]);
    const [x, y] = toWorldPixels(ANCHOR.lon, ANCHOR.lat + offM / M_PER_DEG, TILE.z);
    // World pixels count 512 to a tile here: less the tile's number, what remains is the share of
    // the tile, scaled to 8192 units.
    const at = { x: (x / 512 - TILE.x) * UNITS, y: (y / 512 - TILE.y) * UNITS };
    const feature = { type: 1 as const, properties, geometry: [[at]] };
    // The distance expression needs the tile to turn those units back into degrees.
    expect(filter({ zoom }, feature as never, TILE as never)).toBe(isShown);
  },
);
