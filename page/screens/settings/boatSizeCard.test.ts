/*
 * Checks that the boat size card shows and reads lengths in the chosen unit. The unit is shared
 * state of the module, so it is put back after each test.
 */
import { afterEach, expect, test } from "vitest";
import { DEFAULT_UNITS, setUnits } from "../../../src/units.ts";
import { boatSizeQuestion, readLength } from "./boatSizeCard.ts";

afterEach(() => setUnits(DEFAULT_UNITS));

test("the assumed size is told in the user's unit, and what is typed is read in it", () => {
  expect(["2,1", " 2.1 ", "", "x", "-3"].map(readLength)).toEqual([2.1, 2.1, null, null, null]);
  setUnits({ length: "ft" });
  expect(boatSizeQuestion()).toMatch(/5\.9 ?ft.*39\.4 ?ft/);
  // 6.9 ft is 2.103 m, which is rounded to centimetres.
  expect(readLength("6.9")).toBe(2.1);
});
