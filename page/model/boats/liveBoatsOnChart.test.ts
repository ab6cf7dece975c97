/*
 * Runs LiveBoatsOnChart over a SocialCache and a fake backend that answers with the boats inside
 * the boxes it is asked for. Tests change `now.view` or the boats' longitudes, let seconds go by
 * with `pass`, and compare the ids on the chart. The last test checks `scopeBox` alone.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { Bbox } from "../../../src/geo.ts";
import { LiveBoatsOnChart, scopeBox } from "./liveBoatsOnChart.ts";
import { SocialCache } from "./socialCache.ts";

const FIXED = "2026-05-01T12:00:00Z";
const boat = (id: string, lon: number) => ({ vessel_id: id, name: id, lon, lat: 46, fixed_at: FIXED, live: true });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A backend that has one boat at each given longitude. */
async function made(lons: Readonly<Record<string, number>>) {
  // The callbacks below read these at each call, so a test moves the chart by assigning another
  // box.
  const now = { ms: 0, view: [0, 45, 1, 47] as Bbox | null, near: [10, 45.9, 10.2, 46.1] as Bbox | null };
  const asked: (readonly number[] | null)[] = [];
  const inBox = (box: readonly number[] | null) =>
    Object.entries(lons).flatMap(([id, lon]) => {
      const [west = 0, , east = 0] = box ?? [1, 0, 0];
      // West beyond east means a box across 180 degrees: from 179 to -179 it holds -179.9, which
      // is not above its west but is below its east.
      const isIn = west <= east ? lon >= west && lon <= east : lon >= west || lon <= east;
      return box && isIn ? [boat(id, lon)] : [];
    });
  const social = new SocialCache(
    async (_, args) => {
      const { p_chart, p_near } = args as Record<"p_chart" | "p_near", readonly number[] | null>;
      asked.push(p_chart);
      return { data: { shared: [], chart: inBox(p_chart), near: inBox(p_near), follow: [] }, problem: null };
    },
    () => now.ms,
  );
  social.start(() => "d", "run");
  const boats = new LiveBoatsOnChart(social, () => now.ms);
  boats.start({ view: () => now.view, near: () => now.near, signedIn: () => true });
  /** Goes on by so many seconds, as the page's clocks do. */
  const pass = async (seconds: number) => {
    // One second at a time, so that the hand-kept clock, the fake timers and the cache's tick stay
    // in step; one big jump would give a single tick.
    for (let s = 0; s < seconds; s += 1) {
      now.ms += 1000;
      await vi.advanceTimersByTimeAsync(1000);
      await social.tick(true);
    }
  };
  // Lets the first answer arrive before a test begins.
  await pass(1);
  return { boats, now, asked, pass, ids: () => boats.list.map(({ id }) => id) };
}

it("reads another box only when the view has left the one that was read, also across 180 degrees", async () => {
  const { boats, now, asked, pass, ids } = await made({ here: 0.5, fiji: -179.9 });
  expect(ids()).toEqual(["here"]);
  now.view = [0.2, 45, 1.2, 47];
  await pass(16);
  // Repeated reads are fine here; what counts is that they name one and the same box.
  expect(new Set(asked.map(String)).size).toBe(1);
  now.view = [179.5, 45, 180.5, 47];
  await pass(7);
  expect([ids(), boats.covers(-179.8, 46), boats.covers(179.8, 46), boats.covers(0.5, 46)]).toEqual([
    ...[["fiji"], true, true, false],
  ]);
});

it("keeps a boat that was chosen among those nearby while the chart looks elsewhere, and no longer", async () => {
  const lons: Record<string, number> = { here: 0.5, near: 10.1 };
  const { boats, now, pass, ids } = await made(lons);
  expect(boats.near).toEqual([]);
  boats.lookNear();
  await pass(4);
  expect([boats.near.map(({ id }) => id), ids()]).toEqual([["near"], ["here"]]);
  boats.showNear("near", boats.near);
  boats.leaveNear();
  await pass(20);
  expect(ids()).toEqual(["here", "near"]);
  // The view passes over the chosen boat and leaves her again, which must not end the choice; only
  // `choose(null)` does.
  now.view = [10, 45.9, 10.2, 46.1];
  await pass(8);
  now.view = [0, 45, 1, 47];
  await pass(8);
  expect(ids()).toEqual(["here", "near"]);
  boats.choose(null);
  expect(ids()).toEqual(["here"]);
  // In sight, and no longer shared.
  boats.choose("here");
  // `inBox` goes through `lons` at each call, so she is gone from the next answer, and being
  // chosen does not keep her.
  delete lons.here;
  await pass(16);
  expect(ids()).toEqual([]);
});

it("reads a box that holds the view with room to spare and stays the same while a boat moves a little", () => {
  const [west, south, east, north] = scopeBox([0, 45, 1, 46]);
  // Half a degree to spare on each side of a view one degree wide, yet less than three degrees in
  // all.
  expect([west <= -0.5, south <= 44.5, east >= 1.5, north >= 46.5, east - west < 3]).toEqual(Array(5).fill(true));
  expect(scopeBox([10.01, 45.01, 10.21, 45.21], 0)).toEqual(scopeBox([10.012, 45.012, 10.212, 45.212], 0));
});
