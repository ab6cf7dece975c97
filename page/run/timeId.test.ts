/*
 * Makes 200 ids in a row, faster than the clock's milliseconds pass.
 */
import { expect, test } from "vitest";
import { timeId } from "./timeId.ts";

test("ids of one moment sort in the order in which they were made", () => {
  const ids = Array.from({ length: 200 }, timeId);
  expect(ids.toSorted()).toEqual(ids);
});
