/*
 * Checks the moved line point by point, with bends, reversals and repeated points.
 */
import { expect, test } from "vitest";
import { offsetPolyline } from "./offsetPolyline.ts";

// At the right angle the normals 0, 1 and -1, 0 join to the corner -1, 1; times the distance 2
// this moves 10, 0 to 8, 2.
test.each<[string, number[], number, number[]]>([
  ["a straight line", [0, 0, 10, 0, 20, 0], 2, [0, 2, 10, 2, 20, 2]],
  ["to the other side", [0, 0, 10, 0], -2, [0, -2, 10, -2]],
  ["round a corner it keeps its distance", [0, 0, 10, 0, 10, 10], 2, [0, 2, 8, 2, 8, 10]],
  ["a sharp corner comes out no further than twice that", [0, 0, 10, 0, 0, 1], 1, [0, 1, 8.002, 0.1, -0.1, 0.005]],
  ["where it turns back it follows the way back", [0, 0, 10, 0, 0, 0], 1, [0, 1, 10, -1, 0, -1]],
  ["points that are told twice", [0, 0, 0, 0, 10, 0, 10, 0, 20, 0], 1, [0, 1, 10, 1, 20, 1]],
  ["a single point", [3, 4], 1, [3, 4]],
])("a line moved sideways: %s", (_, line, distance, moved) => {
  expect(offsetPolyline(line, distance)).toEqual(moved.map((value) => expect.closeTo(value, 2)));
});
