/*
 * Checks how runWithDeadline counts time when the page is blocked and when a server stays silent.
 */
import "../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { runWithDeadline } from "./pageRequests.ts";

test("an answer that comes while the page stands still is taken afterwards; a server that says nothing is given up", async () => {
  const answer = runWithDeadline(400, null, async () => {
    for (const ms of [20, 5]) await new Promise((resolve) => setTimeout(resolve, ms));
    return "here";
  });
  // Blocks for longer than all 400 ms, yet uses up one 100 ms part, so the 20 and 5 ms timers
  // still finish.
  for (const until = performance.now() + 600; performance.now() < until; );
  expect(await answer).toBe("here");
  await expect(runWithDeadline(40, null, () => new Promise(() => {}))).rejects.toThrow("timed out");
});
