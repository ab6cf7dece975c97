/*
 * Checks the room that marks claim: one full box for a hazard, whether charted as a point or an
 * area, and for lines just the boxes near a given label.
 */
import { expect, it } from "vitest";
import { annotateMark } from "../../src/chart/marks/annotateMark.ts";
import { toWorldPixels } from "../../src/chart/shapes/worldPixels.ts";
import type { ChartFeature } from "../../src/data/features/feature.ts";
import { lineBoxes, markBoxes } from "./markBoxes.ts";

const square = [
  [5, 5],
  [5.01, 5],
  [5.01, 5.01],
  [5, 5.01],
  [5, 5],
] as const;

it.each([
  ["a rock of a harbour's chart", { cls: "rock", depth: 4, sc: 12_000 }, { type: "Point", coordinates: [5, 5] }],
  ["a reef charted as an area", { cls: "reef" }, { type: "Polygon", coordinates: [square] }],
] as const)("words keep clear of the whole symbol of %s, from where the deepest keel sees it", (_, own, geometry) => {
  const properties = { ...own, src: "test" };
  const mark = { type: "Feature", id: "danger", properties, geometry } as unknown as ChartFeature;
  expect(markBoxes([annotateMark(mark)], 11)).toEqual([expect.objectContaining({ hw: 13, hh: 13 })]);
});

// At zoom 14 the cable is some 2.3 million px long. Halving it down to 142 px pieces and dropping
// those away from the label leaves about 25 boxes, one every 6 px of a piece.
it("of a cable across an ocean only what passes a label counts, and of an area its limit", () => {
  const [x, y] = toWorldPixels(5, 5, 14);
  const mark = (cls: string, geometry: object) =>
    annotateMark({ type: "Feature", id: cls, properties: { cls, src: "test" }, geometry } as ChartFeature);
  const ends = [-40, 60].map((lon) => [lon, 5]);
  const marks = [
    mark("cable", { type: "LineString", coordinates: ends }),
    mark("restricted", { type: "Polygon", coordinates: [square] }),
  ];
  // The label is 100 px wide about the south-west corner of the square, moved by `dx`. At -200 it
  // ends 150 px short of the limit and meets the cable alone; at 0 the limit's sides add their
  // boxes.
  const beside = (dx: number) => lineBoxes(marks, [{ x: x + dx, y, hw: 50, hh: 10 }], 14);
  expect(beside(-200).length).toBeGreaterThan(10);
  expect(beside(-200).length).toBeLessThan(50);
  expect(beside(0).length).toBeGreaterThan(beside(-200).length);
});
