import { expect, test } from "vitest";
import { isRecord, parseJson } from "./json.ts";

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
