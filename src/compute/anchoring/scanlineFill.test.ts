/*
 * Checks the scanline fill against a point-by-point test of every lattice sample on random rings,
 * and on a small square for samples that lie exactly on an edge.
 */
import { expect, test } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { pointInRing } from "../../rings.ts";
import { type Lattice, scanlineFill } from "./scanlineFill.ts";

const filled = (ring: readonly number[], lattice: Lattice): Set<string> => {
  const inside = new Set<string>();
  // Runs are half-open: the column at end is not filled.
  scanlineFill(Float64Array.from(ring), lattice, (row, start, end) => {
    for (let col = start; col < end; col += 1) inside.add(`${col}/${row}`);
  });
  return inside;
};

test("fills the samples that lie inside, also of a ring that crosses itself and reaches beyond the lattice", () => {
  // A fixed seed, so a failing ring comes back on the next run.
  const random = new SeededRandom(7).next;
  const lattice = {
    originX: -3,
    originY: 2,
    stepX: 0.5,
    stepY: 0.7,
    columnMin: 2,
    columnMax: 30,
    rowMin: 3,
    rowMax: 25,
  };
  for (let round = 0; round < 40; round += 1) {
    // Three to eight corners in random order, so sides may cross. The samples span only -2 to 11.5
    // across and 4.1 to 18.8 down.
    const corners = Array.from({ length: 3 + (round % 6) }, () => [random() * 24 - 8, random() * 24 - 2] as const);
    const expected = new Set<string>();
    for (let row = lattice.rowMin; row < lattice.rowMax; row += 1) {
      for (let col = lattice.columnMin; col < lattice.columnMax; col += 1) {
        if (pointInRing(-3 + col * 0.5, 2 + row * 0.7, corners)) expected.add(`${col}/${row}`);
      }
    }
    expect(filled(corners.flat(), lattice)).toEqual(expected);
  }
});

test("a sample on the west or upper edge is inside, one on the east or lower edge is not", () => {
  const lattice = { originX: 0, originY: 0, stepX: 1, stepY: 1, columnMin: 0, columnMax: 9, rowMin: 0, rowMax: 9 };
  // Of the samples 1, 2 and 3 on each axis, 3 falls on the far edge and is left out, so squares
  // side by side share none.
  expect([...filled([1, 1, 3, 1, 3, 3, 1, 3], lattice)].sort()).toEqual(["1/1", "1/2", "2/1", "2/2"]);
});
