/*
 * Checks squaredDistance against a plain search through all marked cells, on random grids of
 * several shapes. One seeded generator feeds the grids in turn, so changing one size also changes
 * the cells of those after it.
 */
import { expect, test } from "vitest";
import { SeededRandom } from "../../test/made/seededRandom.ts";
import { squaredDistance } from "./squaredDistance.ts";

const NONE = 1e20;

test("each cell has the distance to the nearest marked cell, as trying them all finds it", () => {
  const random = new SeededRandom(5).next;
  for (const [width, height, share] of [
    [5, 5, 0.1],
    [70, 40, 0.002],
    [33, 65, 0.02],
    [1, 40, 0.1],
    [40, 1, 0.1],
    [20, 20, 0.7],
  ] as const) {
    const cells = Uint8Array.from({ length: width * height }, () => (random() < share ? 3 : 0));
    const marked = [...cells.keys()].filter((at) => cells[at] === 3);
    // NONE takes part in the minimum, so a grid without a marked cell expects NONE everywhere.
    const expected = [...cells.keys()].map((at) =>
      Math.min(
        NONE,
        ...marked.map((m) => ((m % width) - (at % width)) ** 2 + (Math.floor(m / width) - Math.floor(at / width)) ** 2),
      ),
    );
    expect([...squaredDistance(cells, width, height, 3, NONE)], `${width} x ${height}`).toEqual(expected);
  }
});
