/*
 * Checks what the user is told of failed tiles and for how long a failed tile is refused, with a
 * clock that the tests supply.
 */
import { expect, test } from "vitest";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { FailedReads } from "./failedReads.ts";

const THEN = "those areas are left blank";

test("the chart's warning names the layer and its reasons, and whether they are tried again", () => {
  const failures = new FailedReads(() => 0);
  failures.note("a", new FetchFailed("missing", ""), "uncertainty");
  expect(failures.warning(["a"], THEN)).toBe(
    `⚠ Some depth accuracy data failed to load (missing from the published data) — ${THEN}.`,
  );
  failures.note("b", new TypeError("socket"));
  expect(failures.warning(["a", "b", "elsewhere"], THEN)).toBe(
    `⚠ Some depth data failed to load (missing from the published data, no connection); elsewhere — ${THEN}. Retrying…`,
  );
  failures.forget("b");
  expect(failures.warning(["b"], THEN)).toBe(`⚠ b — ${THEN}.`);
});

test("a tile that has to be there is refused for a moment after it failed, however often it is asked for", () => {
  let ms = 0;
  const failures = new FailedReads(() => ms);
  failures.note("a", new FetchFailed("http", "503"));
  expect(() => failures.refuse("a")).toThrow(expect.objectContaining({ reason: "http" }));
  failures.refuse("b");
  ms = 900;
  try {
    failures.refuse("a");
  } catch (refusal) {
    // Noting the refusal itself must keep the first time, 0. At 1000 the full second is then over
    // and `refuse` lets the tile through; a new stamp of 900 would leave only 100 ms passed, and
    // it would throw.
    failures.note("a", refusal);
  }
  ms = 1000;
  failures.refuse("a");
});
