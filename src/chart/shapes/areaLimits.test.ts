/*
 * Checks which parts of an area's outline remain as its limit once cut edges are taken out, and
 * that the runs are turned so that signs placed along them fall inside the area. The first test
 * works on one ring and its edges; the others go through whole polygons, the second of them on to
 * the symbol placement.
 */
import { expect, test } from "vitest";
import { areaHolds } from "../../data/geojson.ts";
import type { Ring } from "../../rings.ts";
import { areaLimitRuns, type RingCuts, ringRunsOffEdges } from "./areaLimits.ts";
import { placeLimitSymbols } from "./limitSymbolPlaces.ts";
import { fromWorldPixels, toWorldPixels } from "./worldPixels.ts";

/** Ten edges round a tile's corner, the first two on its border. */
const RING: Ring = [
  [0, 40],
  [0, 20],
  [0, 0],
  [10, 5],
  [20, 5],
  [30, 10],
  [35, 20],
  [30, 30],
  [20, 35],
  [10, 38],
  [0, 40],
];

// Runs are written as vertex numbers of RING. Walking starts after the first cut edge, so a run
// may pass the ring's closing point: with edges 2 to 4 cut it goes 5 to 10 and on to 1, since 10
// and 0 are the same point.
test.each<[string, RingCuts, number[][]]>([
  ["nothing cuts it", {}, [[0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10]]],
  ["a tile far larger on other sides", { tileSize: 4096 }, [[2, 3, 4, 5, 6, 7, 8, 9, 10]]],
  ["a span of three edges", { spans: [[2, 5]] }, [[5, 6, 7, 8, 9, 10, 1, 2]]],
  ["a span that runs on beyond the end", { spans: [[8, 99]] }, [[0, 1, 2, 3, 4, 5, 6, 7, 8]]],
  [
    "a neighbour's edges, one of them the other way round",
    {
      segments: [
        [
          [20, 5],
          [10, 5],
        ],
        [
          [35, 20],
          [30, 10],
        ],
      ],
      spans: [[0, 1]],
    },
    [
      [1, 2, 3],
      [4, 5],
      [6, 7, 8, 9, 10],
    ],
  ],
  ["all of it", { spans: [[0, 10]] }, []],
])("an outline without what cuts the area: %s", (_, cuts, runs) => {
  expect(ringRunsOffEdges(RING, cuts)).toEqual(runs.map((run) => run.map((at) => RING[at])));
});

test("signs of a limit stand inside the area, and beside a hole outside the hole", () => {
  const square = (west: number, south: number, size: number): [number, number][] => [
    [west, south],
    [west + size, south],
    [west + size, south + size],
    [west, south + size],
    [west, south],
  ];
  // Both rings are written the same way round, so the outline has to be reversed and the hole kept
  // for the area to lie on one side of both.
  const geometry = { type: "Polygon" as const, coordinates: [square(0, 0, 0.1), square(0.04, 0.04, 0.02)] };
  const runs = areaLimitRuns(geometry).map(({ line }) => line);
  const zoom = 13;
  const places = placeLimitSymbols([{ form: "tee", runs }], runs, zoom);
  // Without this an empty list of places would pass the check below.
  expect(places.length).toBeGreaterThan(20);
  const isInside = ({ at: [lon, lat], off: [x, y] }: (typeof places)[number]) => {
    // The offset is in pixels, so it is added in pixels and the sum turned back into degrees.
    const [px, py] = toWorldPixels(lon, lat, zoom);
    return areaHolds(geometry, ...fromWorldPixels(px + x, py + y, zoom));
  };
  expect(places.filter((place) => !isInside(place))).toEqual([]);
});

test("a cut edge is no limit, whichever way the ring was written", () => {
  const ring = [
    [0, 0],
    [0, 1],
    [1, 1],
    [1, 0],
    [0, 0],
  ] as const;
  const ends = (coordinates: readonly (readonly [number, number])[], cut: readonly [number, number, number]) =>
    areaLimitRuns({ type: "Polygon", coordinates: [coordinates] }, [cut]).map(({ line }) => [line[0], line.at(-1)]);
  // The west side, and the same one counted from the other end.
  expect(ends(ring, [0, 0, 1])).toEqual([
    [
      [0, 1],
      [0, 0],
    ],
  ]);
  // Reversed, the west side is edge 3 of 4. The ring is turned back before cutting, and its span 3
  // to 4 becomes 4 - 4 to 4 - 3, that is 0 to 1.
  expect(ends(ring.toReversed(), [0, 3, 4])).toEqual([
    [
      [0, 1],
      [0, 0],
    ],
  ]);
});
