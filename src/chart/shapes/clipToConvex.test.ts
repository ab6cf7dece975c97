/*
 * Checks clipping against a square written either way round, and that too few points on either
 * side give an empty result.
 */
import { expect, test } from "vitest";
import { clipToConvex } from "./clipToConvex.ts";

const SQUARE = [0, 0, 10, 0, 10, 10, 0, 10];
const TURNED = [0, 10, 10, 10, 10, 0, 0, 0];

// Points are compared in order. A subject round the whole clip yields the square's corners, but
// starting at 0, 10, where its own first corner was cut.
test.each<[string, number[], number[], number[]]>([
  ["wholly inside", [2, 2, 4, 2, 4, 4], SQUARE, [2, 2, 4, 2, 4, 4]],
  ["over a side", [5, 2, 15, 2, 15, 8, 5, 8], SQUARE, [5, 2, 10, 2, 10, 8, 5, 8]],
  ["a clip that runs the other way round", [5, 2, 15, 2, 15, 8, 5, 8], TURNED, [5, 2, 10, 2, 10, 8, 5, 8]],
  ["round the whole clip", [-5, -5, 20, -5, 20, 20, -5, 20], SQUARE, [0, 10, 0, 0, 10, 0, 10, 10]],
  ["beside it", [20, 0, 30, 0, 30, 10], SQUARE, []],
  ["a line is no polygon", [0, 0, 5, 5], SQUARE, []],
  ["nor is one to clip by", [2, 2, 4, 2, 4, 4], [0, 0, 10, 0], []],
])("the part of a polygon inside a convex one: %s", (_, subject, clip, part) => {
  expect(clipToConvex(subject, clip)).toEqual(part);
});
