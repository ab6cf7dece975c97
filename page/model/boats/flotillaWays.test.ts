/*
 * Feeds boats to FlotillaWays over a real history store and checks which positions come back as a
 * way. `take` records what moved, `choose` reads the chosen boat's history from the end of her
 * stored track, and `wayOf` joins the two. `boatAt` makes the same boat at any minute, so a time
 * or longitude in a result tells which position it was.
 */
import "../../../test/made/madeDatabases.ts";
import { expect, test, vi } from "vitest";
import { parseLiveBoatRow } from "../../../src/social/liveBoat.ts";
import { SourceHistoryDb } from "../../../storage/history/sourceHistoryDb.ts";
import { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";
import { FlotillaWays } from "./flotillaWays.ts";

const START = 1_767_225_600_000;
const MINUTE = 60_000;

/** A boat sails east by a hundredth of a degree a minute; her track was stored ten minutes after it began. */
function boatAt(minute: number, more: object = {}) {
  // Two points, at minutes 0 and 10, on the same line as the position below: minute 20 lies at
  // -29.8.
  const stored = [-30, -29.9].map((lon, i) => [lon, 46, START + 10 * i * MINUTE]);
  const row = {
    vessel_id: "duck",
    name: "Wild Duck",
    lat: 46,
    lon: -30 + minute / 100,
    fixed_at: START + minute * MINUTE,
  };
  const boat = parseLiveBoatRow({ ...row, flotilla_ids: ["f"], ...more }, START + minute * MINUTE, stored);
  if (!boat) throw new Error("no boat");
  return boat;
}

test("a flotilla's boat shows the whole way that was heard since her track was stored, also after a reload", async () => {
  const history = new SourceHistoryStore(new SourceHistoryDb("ways", "ways-peers"));
  const changed = vi.fn();
  const ways = new FlotillaWays(history, changed);
  // The second 14 has the time already taken and is not recorded again.
  for (const minute of [12, 14, 14, 16]) await ways.take([boatAt(minute)]);
  await ways.take([boatAt(17, { flotilla_ids: [] }), boatAt(18, { placed: true })]);
  expect(changed).not.toHaveBeenCalled();

  // A second instance over the same history stands for the reload: it knows only what was stored.
  const later = new FlotillaWays(history, changed);
  const now = boatAt(20);
  await later.take([now]);
  expect(later.wayOf(now)).toBe(now.track);
  await later.choose(now);
  const minutes = later.wayOf(now).map(([, , t]) => (t - START) / MINUTE);
  expect(minutes).toEqual([0, 10, 12, 14, 16, 20]);
  const between = vi.spyOn(history, "between");
  await later.take([boatAt(22)]);
  // Reading goes on at minute 20, where the last read ended, and stops 1 ms short of the new
  // position, which her own track supplies.
  expect(between.mock.calls).toEqual([[now.fixedAt, boatAt(22).fixedAt - 1, "vessel:duck"]]);
  expect(later.wayOf(boatAt(22)).map(([lon]) => lon)).toContain(-29.8);
  await later.choose(null);
  expect(later.wayOf(now)).toBe(now.track);
});

test("of a boat whose track was stored a month ago a day is read at a time, until another one is chosen", async () => {
  const history = new SourceHistoryStore(new SourceHistoryDb("month", "month-peers"));
  const days = 30;
  const heard = Array.from({ length: days }, (_, day) => boatAt(11 + day * 24 * 60, { lon: day }));
  const ways = new FlotillaWays(history, () => undefined);
  for (const boat of heard) await ways.take([boat]);
  const between = vi.spyOn(history, "between");
  const now = boatAt(days * 24 * 60, { lon: days });
  // Not awaited: `choose(null)` raises the read count while the first day is still being fetched,
  // so that loop ends after one call.
  const read = ways.choose(now);
  await ways.choose(null);
  await read;
  expect(between).toHaveBeenCalledOnce();
  await ways.choose(now);
  // Two stored points, one heard on each of 30 days, and where she is now: 33.
  expect(ways.wayOf(now)).toHaveLength(2 + days + 1);
  for (const [from, to] of between.mock.calls) expect(to - from).toBeLessThan(24 * 60 * MINUTE);
});
