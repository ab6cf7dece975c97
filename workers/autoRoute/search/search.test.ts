/*
 * Checks the line walk, the corridor and the node table on cases small enough to work out by hand.
 * `crossed` lets `walkCells` run over open water and notes which cells it asks about, so the table
 * of lines compares whole sets of cells.
 */
import { expect, it } from "vitest";
import { type CellPoint, corridorKey, corridorSlots, walkCells } from "./cellWalk.ts";
import { SearchNodes } from "./searchNodes.ts";

/** The cells that are asked for, in their order of column and row. */
function crossed([ax, ay]: readonly [number, number], [bx, by]: readonly [number, number]): string {
  const cells = new Set<string>();
  // `add` returns the set, which is truthy: each cell counts as passable, and the walk goes on to
  // its end.
  walkCells({ x: ax, y: ay }, { x: bx, y: by }, (column, row) => Boolean(cells.add(`${column},${row}`)));
  return [...cells].sort().join(" ");
}

it.each<[string, readonly [number, number], readonly [number, number], string]>([
  ["through two corners: the cells beside them too", [0.5, 0.5], [2.5, 2.5], "0,0 0,1 1,0 1,1 1,2 2,1 2,2"],
  ["along a border: both sides", [3, 0.5], [3, 2.5], "2,0 2,1 2,2 3,0 3,1 3,2"],
  ["flat", [2.5, 1.2], [0.5, 1.4], "0,1 1,1 2,1"],
  ["steep and backwards", [1.9, 2.5], [1.1, 0.5], "1,0 1,1 1,2"],
  ["not at all", [1.5, 1.5], [1.5, 1.5], "1,1"],
])("a line %s", (_, from, to, cells) => {
  expect(crossed(from, to)).toBe(cells);
});

it("one cell that may not be passed closes a line", () => {
  const isOpen = (column: number, row: number) => !(column === 1 && row === 0);
  // The diagonal only touches 1,0 at the corner 1,1, yet that cell closes it.
  expect(walkCells({ x: 0.5, y: 0.5 }, { x: 2.5, y: 2.5 }, isOpen)).toBe(false);
  expect(walkCells({ x: 0.5, y: 0.5 }, { x: 0.5, y: 2.5 }, isOpen)).toBe(true);
});

it("around a way each cell knows its nearest point, and how far it is from there to both ends", () => {
  const path: CellPoint[] = [
    { x: 0.5, y: 0.5 },
    { x: 3.5, y: 0.5 },
    { x: 3.5, y: 4.5 },
  ];
  const { slots, distance, from, to } = corridorSlots(path, 1);
  const slot = slots.get(corridorKey(4, 1)) as number;
  // The centre 4.5,1.5 is nearest to the second point: 1² + 1² = 2, with 3 of 7 cells done and 4
  // left.
  expect([distance[slot], from[slot], to[slot]]).toEqual([2, 3, 4]);
  expect(slots.has(corridorKey(1, 3))).toBe(false);
  // Only the points given are surrounded, not the stretches between them: three separate squares
  // of 9 cells.
  expect(slots.size).toBe(27);
});

it("nodes are found again by ids of more than 32 bits, after the table has grown", () => {
  const nodes = new SearchNodes({ withRun: true });
  // The low 32 bits repeat every 128 ids, so the high part must tell them apart.
  const idOf = (i: number) => 2 ** 40 + i * 2 ** 25;
  for (let i = 0; i < 10_000; i++) expect(nodes.add(idOf(i), i, i - 1)).toBe(i);
  // Slot 4095 is the last before the arrays first grow, 4096 the first after.
  for (const i of [0, 4095, 4096, 9999]) {
    expect([nodes.find(idOf(i)), nodes.cost[i], nodes.parent[i]]).toEqual([i, i, i - 1]);
  }
  expect(nodes.find(idOf(0) + 1)).toBe(-1);
  expect(nodes.run?.length).toBe(nodes.ids.length);
});
