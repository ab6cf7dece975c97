/*
 * Checks how a disc about a point is classed as water, land, coast or unknown, using small
 * synthetic depth grids. Each table row supplies a window, an eastward offset, a margin and the
 * expected answer.
 */
import { expect, it } from "vitest";
import { offsetMetres } from "../../geo.ts";
import { type GroundWindow, groundAround } from "./groundAround.ts";

const CENTRE = { lat: 10, lon: -60 };

/** 20 by 20 cells of 10 m about the centre; each column has one depth, NaN where it is unknown. */
function windowOf(depthAt: (col: number) => number, high = 0): GroundWindow {
  const west = offsetMetres(CENTRE, -100, -100);
  const east = offsetMetres(CENTRE, 100, 100);
  // The remainder gives the column, so depth varies only from west to east and row order cannot
  // matter.
  const depthCD = Float32Array.from({ length: 400 }, (_, i) => depthAt(i % 20));
  return {
    grid: { bbox: [west.lon, west.lat, east.lon, east.lat], width: 20, height: 20 },
    depthCD,
    known: Uint8Array.from(depthCD, (depth) => (Number.isNaN(depth) ? 0 : 1)),
    tide: { high },
  };
}

const coast = windowOf((col) => (col < 10 ? 3 : -3));

// Mixed ground outranks the edge: at -25 m, a 90 m margin overruns the west edge at -100 but also
// crosses the shoreline at 0. Tide adds to depth: -0.5 + 1.2 is covered, -0.5 + 0.3 stays dry.
it.each<[string, GroundWindow | null, number, number, string | null]>([
  ["no window", null, 0, 10, null],
  ["water all around", coast, -55, 35, "water"],
  ["land all around", coast, 55, 35, "land"],
  ["both within the margin", coast, -25, 40, "coast"],
  ["a point outside", coast, 150, 40, null],
  ["water up to the edge and maybe beyond", coast, -85, 40, null],
  ["a coast, whatever lies beyond the edge", coast, -25, 90, "coast"],
  ["an unknown depth at the point", windowOf((col) => (col === 10 ? Number.NaN : 3)), 5, 20, null],
  ["an unknown depth beside it", windowOf((col) => (col === 12 ? Number.NaN : 3)), 5, 20, "water"],
  ["ground that dries, covered at high water", windowOf(() => -0.5, 1.2), 5, 20, "water"],
  ["ground that dries and stays dry", windowOf(() => -0.5, 0.3), 5, 20, "land"],
])("%s", (_, window, east, margin, ground) => {
  // Five metres north, with offsets ending in 5, hits cell centres, not borders.
  const point = offsetMetres(CENTRE, east, 5);
  expect(groundAround(window, point.lon, point.lat, margin)).toBe(ground);
});
