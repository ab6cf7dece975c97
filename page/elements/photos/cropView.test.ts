import { expect, test } from "vitest";
import { CENTRE, cropOf, moved } from "./cropView.ts";

test.each([
  ["a wide picture in a square", 2, 1, { width: 0.5, height: 1, left: 0.25, top: 0 }],
  ["a high picture in a square", 0.5, 1, { width: 1, height: 0.5, left: 0, top: 0.25 }],
  ["a square in a wide frame", 1, 2, { width: 1, height: 0.5, left: 0, top: 0.25 }],
])("%s is cut on both sides", (_, picture, frame, crop) => {
  expect(cropOf(CENTRE, picture, frame)).toEqual(crop);
});

test("a picture follows the finger and stops at its edge", () => {
  const near = moved(CENTRE, { zoom: 2 }, 1, 1);
  expect(cropOf(near, 1, 1)).toEqual({ width: 0.5, height: 0.5, left: 0.25, top: 0.25 });
  // Half a frame to the right shows a quarter more of what lies on the left.
  const right = moved(near, { x: 0.5 }, 1, 1);
  expect(cropOf(right, 1, 1).left).toBe(0);
  // Nothing that was moved beyond the edge has to be moved back.
  expect(cropOf(moved(moved(right, { x: 3 }, 1, 1), { x: -0.5 }, 1, 1), 1, 1).left).toBe(0.25);
  expect(moved(near, { zoom: 0.01 }, 1, 1).zoom).toBe(1);
});
