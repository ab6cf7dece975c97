/*
 * Checks where a disc of 28 px goes among square signs, each given by its middle and half its
 * side.
 */
import { expect, it } from "vitest";
import { besideMarks } from "./clearOfMarks.ts";

const sign = (x: number, y: number, half = 12) => ({
  left: x - half,
  top: y - half,
  right: x + half,
  bottom: y + half,
});

it.each([
  ["stays where no sign is", [sign(60, 0)], [0, 0]],
  ["leaves the danger that it was written about in sight", [sign(0, 0)], [26, 0]],
  ["moves as little as it must", [sign(-22, 3)], [4, 0]],
  ["does not move from one danger to the next", [sign(0, 0), sign(30, 0)], [-26, 0]],
  ["moves down between two that stand on a line", [sign(-20, 0, 15), sign(20, 0, 15)], [0, 29]],
])("a place's disc %s", (_, signs, [x, y]) => {
  // A sign at 0 ends at 12 and the disc begins at -14, hence 26.
  expect(besideMarks(signs)({ x: 0, y: 0 }, 14)).toEqual({ x, y });
});
