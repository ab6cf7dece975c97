/*
 * Checks the pixel comparison on a view shorter than its buffer.
 */
import { expect, test } from "vitest";
import { comparePictures } from "./selfTest.ts";

test("pictures are compared as far as they reach, whatever else their buffers hold", () => {
  const roomy = new Uint8ClampedArray(new ArrayBuffer(24), 0, 16);
  const exact = new Uint8ClampedArray(16);
  expect(comparePictures(roomy, exact, 2).count).toBe(0);
  // Byte 9 belongs to pixel 2, which at width 2 lies at (0, 1).
  exact[9] = 1;
  expect(comparePictures(roomy, exact, 2)).toEqual({
    count: 1,
    listed: [{ x: 0, y: 1, a: [0, 0, 0, 0], b: [0, 1, 0, 0] }],
  });
});
