/*
 * Checks that an advert survives the way through `advertBody` and `parseAdvert`, and which bodies
 * the parser refuses or trims.
 */
import { expect, test } from "vitest";
import { advertBody, parseAdvert } from "./relayAdvert.ts";

const body = { have: 3, need: 4096, reach: 2, use: [] };

test("an advert comes out as it went in, its members in text order", () => {
  const use = new Map([
    ["b", 2],
    ["a", 1],
  ]);
  const sent = advertBody({ ...body, use });
  expect(sent.use).toEqual([
    ["a", 1],
    ["b", 2],
  ]);
  expect(parseAdvert(sent)).toEqual({ ...body, use });
});

test("of what it takes, 64 entries are looked at, and those that are none left out", () => {
  // The first five entries use up places even where they are dropped, which leaves 59 of the 64
  // for `m0` to `m58`. Of the two valid entries for `a`, the later wins.
  const use = [["x"], "ab", ["a", -1], ["a", 1], ["a", 2], ...Array.from({ length: 65 }, (_, i) => [`m${i}`, i])];
  expect([...(parseAdvert({ ...body, use })?.use ?? [])]).toEqual([
    ["a", 2],
    ...Array.from({ length: 59 }, (_, i) => [`m${i}`, i]),
  ]);
});

// One bad field refuses the whole advert; 65,536 is one above the largest mask.
test.each([
  null,
  { ...body, have: 65_536 },
  { ...body, need: 1.5 },
  { ...body, reach: Number.NaN },
  { ...body, use: {} },
])("%j is none", (bad) => {
  expect(parseAdvert(bad)).toBeNull();
});
