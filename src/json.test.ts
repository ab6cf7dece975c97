import { expect, test } from "vitest";
import { isRecord, parseJson, withoutInfinities } from "./json.ts";

test("only objects with fields are records", () => {
  expect([{}, [], null, "a", 1, undefined].map(isRecord)).toEqual([true, false, false, false, false, false]);
});

test("a text that is no JSON gives nothing", () => {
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
  const record = { never: Number.POSITIVE_INFINITY, deep: { nan: Number.NaN, zero: 0, none: null }, list: ["a"] };
  expect(withoutInfinities(record)).toEqual(JSON.parse(JSON.stringify(record)));
});
