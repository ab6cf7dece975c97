/*
 * Pins which colour texts parse and which give null.
 */
import { expect, test } from "vitest";
import { parseColourText } from "./glColour.ts";

// Three-digit hex doubles each digit: A becomes AA, 170. Alpha is dropped.
test.each([
  ["#0AF", [0, 170, 255]],
  [" #00aaff ", [0, 170, 255]],
  ["rgba(10, 20, 30, 0.5)", [10, 20, 30]],
  ["RGB(10 20 30)", [10, 20, 30]],
  ["teal", null],
  ["#12345", null],
])("the colour %s", (text, bytes) => {
  expect(parseColourText(text)).toEqual(bytes?.map((byte) => byte / 255) ?? null);
});
