/*
 * Checks the number texts that a fix line is built from, then a whole line by writing it and
 * reading it back.
 */
import { expect, test } from "vitest";
import { trackFixLine } from "./fixLineWriter.ts";
import { readFixLine } from "./hostFixLine.ts";
import { javaFixed, javaFloat } from "./javaNumbers.ts";

test.each([
  [0.1, "0.1"],
  [12345678, "1.2345678E7"],
  [100, "100.0"],
  [0.001, "0.001"],
  [0.0001, "1.0E-4"],
  [9999999, "9999999.0"],
  [-0, "-0.0"],
  [3.4028235e38, "3.4028235E38"],
  [1 / 3, "0.33333334"],
  // Halfway between two texts of eight digits: the even one.
  [2 ** -12, "2.4414062E-4"],
  [Number.NaN, "NaN"],
  [1e39, "Infinity"],
])("%d in single precision reads %s", (x, text) => expect(javaFloat(x)).toBe(text));

// Rounding goes by the decimal digits: the double nearest to 1.005 lies slightly below it, yet the
// text must be 1.01.
test.each([
  [59.5, 8, "59.50000000"],
  [-0.000000001, 8, "-0.00000000"],
  [1.005, 2, "1.01"],
  [0.999999999, 8, "1.00000000"],
  [1e-7, 8, "0.00000010"],
  [179.999999995, 8, "180.00000000"],
  [0.05, 1, "0.1"],
  [Number.NEGATIVE_INFINITY, 8, "-Infinity"],
])("%d with %i decimals reads %s", (x, places, text) => expect(javaFixed(x, places)).toBe(text));

test("a line holds one position, and the page reads it", () => {
  const fix = { fixTime: 1_767_225_600_000.7, lat: 59.5, lon: -1e-9, acc: 5 };
  const line = trackFixLine(fix);
  // 43 counts the payload alone: 38 characters of fields and five commas, speed and course being
  // empty. The comma before the checksum is not part of it.
  expect(line).toMatch(/^v1,43,1767225600000,59\.50000000,-0\.00000000,5\.0,,,[0-9a-f]{8}$/);
  expect(readFixLine(line)).toMatchObject({ t: 1_767_225_600_000, lat: 59.5, accuracy: 5 });
  expect(readFixLine(trackFixLine({ ...fix, sog: 1.5 }, "böat"))).toMatchObject({ speed: 1.5, tag: "b?at" });
  // A comma in the tag passes for one more field, and the reader refuses the line.
  expect(readFixLine(trackFixLine(fix, "a,b"))).toBeUndefined();
});
