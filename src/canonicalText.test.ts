/*
 * Pins the exact text that stableStringify gives, and that it parses to what JSON.stringify's text
 * does.
 */
import { expect, test } from "vitest";
import { stableStringify } from "./canonicalText.ts";

test("fields go by their names' code units at every depth, lists keep their order", () => {
  // Objects list integer keys by value, 9 before 10; sorted as text, "10" comes first.
  const value = { b: [2, { z: null, Z: "é" }, 1], a: { "10": true, "9": 1e21 }, gone: undefined };
  expect(stableStringify(value)).toBe('{"a":{"10":true,"9":1e+21},"b":[2,{"Z":"é","z":null},1]}');
  expect(JSON.parse(stableStringify(value))).toEqual(JSON.parse(JSON.stringify(value)));
  expect(stableStringify([undefined, Number.NaN])).toBe("[null,null]");
});
