/*
 * Checks three parts of keeping clear on small made-up shapes, without charts or a search: the
 * price of water near a shore, the joining of channel lines, and the cells an obstacle closes. The
 * tests share no state, and their numbers can be reckoned by hand.
 */
import { expect, test } from "vitest";
import { type LatLon, offsetMetres } from "../../../src/geo.ts";
import type { Ring } from "../../../src/rings.ts";
import { CellScale } from "../search/cellScale.ts";
import { cellAt } from "../search/cellSearch.ts";
import { corridorKey } from "../search/cellWalk.ts";
import { blockedCells } from "./blockedCells.ts";
import { joinLines } from "./channels.ts";
import type { RouteObstacle } from "./routeObstacles.ts";
import { ShorePrices } from "./shorePrices.ts";

test("water is dear on a shore, and costs what it costs in the open far from one and midway between two", () => {
  // Ten metres to a cell: a shore in the west, and a sound 21 cells wide beyond column 200.
  const isShore = (column: number) => column <= 0 || column === 200 || column >= 222;
  const prices = new ShorePrices({ isShore, cellM: () => 10 });
  // Column 211 is midway between the shores at 200 and 222, and so costs no more than open water.
  expect([0, 100, 211].map((column) => prices.at(column, 5))).toEqual([16, 1, 1]);
  const beside = [1, 5, 10, 20, 29].map((column) => prices.at(column, 5));
  // The price may stay level from one column to the next, but must not rise away from the shore.
  // At 29 cells, 290 m, it is still above that of open water.
  expect(beside).toEqual(beside.toSorted((a, b) => b - a));
  expect(beside.at(-1)).toBeGreaterThan(1);
});

test.each<[string, Ring[], number[]]>([
  [
    "end to start",
    [
      [
        [0, 0],
        [1, 0],
      ],
      [
        [1, 0],
        [2, 0],
      ],
    ],
    [3],
  ],
  [
    "end to end",
    [
      [
        [0, 0],
        [1, 0],
      ],
      [
        [2, 0],
        [1, 0],
      ],
    ],
    [3],
  ],
  [
    "in a row, whatever their order",
    [
      [
        [2, 0],
        [3, 0],
      ],
      [
        [0, 0],
        [1, 0],
      ],
      [
        [1, 0],
        [2, 0],
      ],
    ],
    [4],
  ],
  [
    "only start to start: they stay apart",
    [
      [
        [1, 0],
        [0, 0],
      ],
      [
        [1, 0],
        [2, 0],
      ],
    ],
    [2, 2],
  ],
])("lines that meet %s", (_, lines, lengths) => {
  // A shared point is counted once: two lines of two points make one of three.
  expect(joinLines(lines).map(({ length }) => length)).toEqual(lengths);
});

test("a long mole is closed from end to end, and a berth beside it stays open", () => {
  const root: LatLon = { lat: 46.8, lon: -30 };
  const at = (east: number, north: number) => offsetMetres(root, east, north);
  const scale = new CellScale(14, root);
  const place = ({ lon, lat }: LatLon) => [lon, lat] as const;
  // Almost 22 km long and slanting, so that it is walked in many pieces, and a gap between two of
  // them would show.
  const mole: RouteObstacle = {
    rings: [],
    lines: [[place(root), place(at(20_000, 9000))]],
    bufferM: 4,
    cls: "structure",
  };
  const berth = at(1000, 480);
  const box = { x0: 0, y0: 0, x1: scale.world, y1: scale.world };
  // The box is the whole world, yet only cells about the pieces of the mole are visited.
  const blocked = blockedCells([mole], { scale, box, stops: [berth], halfBeamM: 2 });
  const isBlocked = (place: LatLon) => {
    const { column, row } = cellAt(scale.cellOf(place));
    return blocked.has(corridorKey(column, row));
  };
  // A point every 200 m east and 90 m north, from the root to the far end, so all of them lie on
  // the mole.
  const along = Array.from({ length: 101 }, (_, i) => at(200 * i, 90 * i));
  expect(along.every(isBlocked)).toBe(true);
  // A structure closes 4 m of buffer, 2 m of half beam and 5 m of margin, 11 m in all, and half a
  // cell. At 5000 m east the mole passes 2250 m north: the second place is 6 m north of it and
  // closed, the third 50 m and open.
  expect([berth, at(5000, 2256), at(5000, 2300)].map(isBlocked)).toEqual([false, true, false]);
});
