/*
 * Reads a journey of three one-point pages from a fake backend, once with a failure between pages
 * and once with a beginning that keeps moving. `madeJourney` records where each page was asked
 * from and how many points each progress call told.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { BackendError } from "../../backend/backendError.ts";
import { type Journey, readJourney } from "./journey.ts";

/** Three pages of one point each. `since` of each page may be another. */
function madeJourney(sinceOf: (ask: number) => number) {
  const asked: (number | null)[] = [];
  const told: number[] = [];
  let failAt = -1;
  const call = async (_: string, args: object = {}) => {
    const { p_after: after } = args as { p_after: number | null };
    asked.push(after);
    if (asked.length === failAt) return { data: null, problem: new BackendError("offline") };
    const at = (after ?? 0) + 1;
    // Asked after null it gives point 1 and `after` 1; asked after 2 it gives point 3 and null,
    // which ends the journey.
    return { data: { since: sinceOf(asked.length), points: [[0, at, at]], after: at < 3 ? at : null }, problem: null };
  };
  const read = (from: Journey | null = null) =>
    readJourney("v", (journey) => told.push(journey.points.length), from, call);
  return { asked, told, read, failAt: (ask: number) => (failAt = ask) };
}

test("a journey grows page by page, and goes on where a read failed", async () => {
  const { asked, told, read, failAt } = madeJourney(() => 7);
  failAt(2);
  await expect(read()).rejects.toThrow();
  const half = { since: 7, points: [[0, 1, 1]], after: 1 } as const;
  expect(await read(half)).toMatchObject({ points: { length: 3 }, after: null });
  expect([asked, told]).toEqual([
    [null, 1, 1, 2],
    [1, 2, 3],
  ]);
});

test("a journey whose beginning moves with every page is read to its end all the same", async () => {
  // Asks 2 and 4 find another beginning and start over. Then both new starts are used up, and asks
  // 5 to 7 read the three points through.
  const { asked, read } = madeJourney((ask) => ask);
  expect((await read())?.points).toHaveLength(3);
  expect(asked.length).toBeLessThan(10);
});
