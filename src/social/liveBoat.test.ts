/*
 * Parses one good row with a few fields overridden against a fixed clock, so that liveness does
 * not hang on when the tests run; the last test follows the track instead.
 */
import { expect, it } from "vitest";
import { parseLiveBoatRow } from "./liveBoat.ts";

const NOW = Date.parse("2026-05-01T12:00:00Z");
const ROW = { vessel_id: "v", name: " Gannet ", lon: 10, lat: 50, fixed_at: NOW - 60_000, call_token: "ring" };

it.each<[string, object, unknown]>([
  ["is live, and can be rung", {}, { name: "Gannet", fixedAt: NOW - 60_000, callToken: "ring", placed: null }],
  ["has a date in text", { fixed_at: "2026-05-01T11:59:00.000Z" }, { fixedAt: NOW - 60_000 }],
  ["is silent for five minutes: no ring reaches her", { fixed_at: NOW - 300_000 }, { callToken: null }],
  ["was placed by hand", { placed: true, placed_by: " Ann " }, { callToken: null, placed: { by: "Ann" } }],
  ["has no name", { name: "  " }, { name: "Boat" }],
  ["tells no place", { lon: null }, null],
])("a shared boat that %s", (_, more, boat) => {
  const parsed = parseLiveBoatRow({ ...ROW, ...more }, NOW);
  if (boat === null) expect(parsed).toBeNull();
  else expect(parsed).toMatchObject(boat as object);
});

it("her way ends where she is, unless somebody put her there or it does so already", () => {
  const past = [9, 50, NOW - 120_000];
  const trackOf = (more: object, track: unknown) => parseLiveBoatRow({ ...ROW, ...more }, NOW, track)?.track;
  // The last two have fewer than three numbers and are dropped; the row's fix, a minute later than
  // `past`, is then appended.
  expect(trackOf({}, [past, ["x"], [1, 2]])).toEqual([past, [10, 50, NOW - 60_000]]);
  // The point at time 0 is older than the fix, yet the same place adds nothing.
  expect([trackOf({ placed: true }, [past]), trackOf({}, [[10, 50, 0]]), trackOf({}, null)]).toEqual([
    [past],
    [[10, 50, 0]],
    [],
  ]);
});
