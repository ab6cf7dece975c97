import { expect, it } from "vitest";
import { annotateMark } from "../../src/chart/marks/annotateMark.ts";
import type { ChartFeature } from "../../src/data/features/feature.ts";
import { markBoxes } from "./markBoxes.ts";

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
