/*
 * Recomputes each table's text and fingerprint and compares them with fixed values, so a change to
 * a table or to the way it is written shows up here.
 */
import { expect, it } from "vitest";
import { WIRE_BASE_FP } from "./currentSchema.generated.ts";
import { fingerprintOf, OWN_TABLE, tableText, WIRE_PAST } from "./schemaTable.ts";

it("has the tables of all builds, to the character", () => {
  const tables = [...WIRE_PAST, OWN_TABLE].map(({ fp, types }) => {
    const text = tableText(types);
    expect(fingerprintOf(text)).toBe(fp);
    return [fp, types.size, text.length];
  });
  // Each row holds fingerprint, number of types and characters of text, the oldest build first and
  // this one last.
  expect(tables).toEqual([
    ["68728e8943b676c4", 54, 10_769],
    ["23a30c147d6abec8", 56, 11_307],
    ["781afc47bae46d16", 58, 11_716],
    ["e39955dec026525f", 58, 11_791],
    ["af002d3e2f9c84f5", 59, 11_921],
    ["49ad737d69536e86", 59, 11_931],
  ]);
  expect(WIRE_PAST[0]?.fp).toBe(WIRE_BASE_FP);
});
