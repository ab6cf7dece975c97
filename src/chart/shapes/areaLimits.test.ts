import { expect, test } from "vitest";
import type { Ring } from "../../rings.ts";
import { type RingCuts, ringRunsOffEdges } from "./areaLimits.ts";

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
