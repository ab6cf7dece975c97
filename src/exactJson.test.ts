/*
 * Checks that non-finite numbers survive the way to text and back, and that text from elsewhere
 * cannot misuse the repair.
 */
import { expect, test } from "vitest";
import { exactJson, parseExactJson } from "./exactJson.ts";

test.each([
  [Number.POSITIVE_INFINITY],
  [undefined],
  [null],
  [{ touchSec: Number.NEGATIVE_INFINITY, list: [1, Number.NaN, { deep: [null, Number.POSITIVE_INFINITY] }] }],
])("keeps %o", (value) => {
  expect(parseExactJson(exactJson(value))).toEqual(value);
});

test("a made-up text changes nothing but the numbers it holds", () => {
  const text =
    '{"value":{"a":1,"b":null},"lost":[[["__proto__","polluted"],"NaN"],[["a"],"NaN"],[["b"],"Infinity"],7]}';
  // Only `b` holds a null. `__proto__` is not an own property, `a` holds a number, and 7 is no
  // entry, so these are passed over.
  expect(parseExactJson(text)).toEqual({ a: 1, b: Number.POSITIVE_INFINITY });
  expect("polluted" in {}).toBe(false);
  expect(parseExactJson("[]")).toBeUndefined();
});
