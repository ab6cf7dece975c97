/*
 * Checks that typed months come out as year and two-digit month, and that an impossible month, a
 * two-digit year or a whole date gives null.
 */
import { expect, it } from "vitest";
import { typedMonth } from "./typedMonth.ts";

it.each([
  ["2026-07", "2026-07"],
  [" 7/2026 ", "2026-07"],
  ["07. 2026", "2026-07"],
  ["2026 / 7", "2026-07"],
  ["13/2026", null],
  ["2026-00", null],
  ["07/26", null],
  ["12/07/2026", null],
  ["last July", null],
])("%s is the month %s", (text, month) => expect(typedMonth(text)).toBe(month));
