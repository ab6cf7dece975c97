/*
 * Checks the helpers that read and compare JSON values, mostly as tables of inputs beside expected
 * results.
 */
import { expect, test } from "vitest";
import { isRecord, parseJson, saysSame, withoutInfinities } from "./json.ts";

test("only objects with fields are records", () => {
  expect([{}, [], null, "a", 1, undefined].map(isRecord)).toEqual([true, false, false, false, false, false]);
});

test("a text that is no JSON gives nothing", () => {
  // The text `null` is JSON and gives null, so it stays distinct from undefined, the answer for a
  // missing or broken text.
  expect(['{"a":1}', "null", "{", "", null, undefined].map((text) => parseJson(text))).toEqual([
    { a: 1 },
    null,
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
});

test("a record's plain form is the one that its text gives back", () => {
  // JSON has no infinity or NaN and writes both as null, here also one level down.
  const record = { never: Number.POSITIVE_INFINITY, deep: { nan: Number.NaN, zero: 0, none: null }, list: ["a"] };
  expect(withoutInfinities(record)).toEqual(JSON.parse(JSON.stringify(record)));
});

// Order of fields does not count, nor does a field that is undefined, but one that is null does:
// `{ a: 1 }` differs from `{ a: 1, b: null }`. A list and a record differ even when both are
// empty.
test.each([
  [{ a: 1, b: [{ c: null }] }, { b: [{ c: null }], a: 1 }, true],
  [{ a: 1, gone: undefined }, { a: 1 }, true],
  [{ a: Number.NaN }, { a: Number.NaN }, true],
  [{ a: 1 }, { a: 1, b: null }, false],
  [{ a: 1, b: 1 }, { a: 1, c: 1 }, false],
  [[1, 2], [1], false],
  [[], {}, false],
  [{}, [], false],
  [{ a: null }, { a: {} }, false],
  [undefined, null, false],
])("%j and %j say the same: %s", (a, b, expected) => {
  expect(saysSame(a, b)).toBe(expected);
});
