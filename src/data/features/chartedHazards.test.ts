/*
 * Pins which chart features count as hazards of a box and which of their properties survive.
 * Features are built by hand and run through the real picking code with a fixed datum, so each
 * expectation follows from the coordinates and properties given here.
 */
import { expect, test } from "vitest";
import type { Geometry } from "../geojson.ts";
import { noticeHazardPoints } from "./chartedHazards.ts";
import type { ChartFeature } from "./feature.ts";

const BOX = [-30, 46, -29, 47] as const;
const feature = (cls: string, geometry: Geometry, more = {}): ChartFeature => ({
  type: "Feature",
  id: 7,
  geometry,
  properties: { cls, src: "enc", ...more },
});
const point = (lon: number, lat: number) => ({ type: "Point", coordinates: [lon, lat] }) as const;
/**
 * The mean of its five vertices lies at longitude -28.26, outside the box, so only the overlap of
 * its western end can let it in.
 */
const across = {
  type: "Polygon",
  coordinates: [
    [
      [-29.1, 46.2],
      [-27, 46.2],
      [-27, 46.4],
      [-29.1, 46.4],
      [-29.1, 46.2],
    ],
  ],
} as const;
const found = (official: ChartFeature[], osm: ChartFeature[] = []) =>
  noticeHazardPoints({ official, osm }, BOX, () => "LAT");

// The depth is text, the elevation exceeds what counts as measured and the name is null, so all
// three are dropped.
test("a hazard keeps what its feature says, as far as it has the right form", () => {
  const rock = feature("rock", point(-29.5, 46.5), {
    cat: "awash",
    depth: "2",
    elev: 1e9,
    q: 4,
    sc: 9000,
    _ne: 1,
    name: null,
  });
  expect(found([rock])).toEqual([
    {
      id: "enc:7",
      lon: -29.5,
      lat: 46.5,
      kind: "rock",
      cat: "awash",
      q: 4,
      scamin: 9000,
      src: "enc",
      datum: "LAT",
      notEnc: true,
    },
  ]);
  // Hazards from the second layer never get a datum.
  expect(found([], [rock])[0]).not.toHaveProperty("datum");
});

// The two points average to -29.5, inside, though neither is.
test.each([
  ["an area that reaches into the box", feature("wreck", across), true],
  ["a point on its north edge", feature("rock", point(-29.5, 47)), true],
  ["a point beyond", feature("rock", point(-29.5, 47.001)), false],
  ["a point a turn further", feature("rock", point(330.5, 46.5)), true],
  ["a buoy", feature("buoy", point(-29.5, 46.5)), false],
  ["an isolated danger", feature("buoy", point(-29.5, 46.5), { cat: "isolated_danger" }), true],
  [
    "points about the box's middle",
    feature("pile", {
      type: "MultiPoint",
      coordinates: [
        [-31, 46.5],
        [-28, 46.5],
      ],
    }),
    true,
  ],
])("%s", (_, candidate, inside) => expect(found([candidate])).toHaveLength(inside ? 1 : 0));
