import { expect, test } from "vitest";
import { WHOLE, zoomed } from "./photoZoom.ts";

const frame = { width: 800, height: 400 };
/** Whole it is 400 pixels wide in this frame. */
const picture = { width: 2000, height: 2000 };

test("what lies between two fingers stays there, and the picture stops at its edges", () => {
  const near = zoomed(WHOLE, { by: 4, about: { x: 100, y: -50 } }, picture, frame);
  expect(near).toEqual({ zoom: 4, x: -300, y: 150 });
  expect(zoomed(near, { moved: { x: -5000, y: 5000 } }, picture, frame)).toEqual({ zoom: 4, x: -400, y: 600 });
  expect(zoomed(near, { by: 0.01, about: { x: 100, y: 0 } }, picture, frame)).toEqual(WHOLE);
  // Still narrower than the frame: it stays in the middle.
  expect(zoomed(WHOLE, { by: 1.5, about: { x: 100, y: 0 }, moved: { x: 50, y: 0 } }, picture, frame).x).toBe(0);
});
