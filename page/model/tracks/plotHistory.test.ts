// The history of a long track arrives day by day, and a failed day keeps what there is.
import { expect, test } from "vitest";
import type { ListedTrack } from "../../../src/track/tripRecord.ts";
import { AT_ONCE } from "../../../src/workRunner.ts";
import { dayPieces, PlotHistory } from "./plotHistory.ts";
import { PlotHistoryReads } from "./plotHistoryReads.ts";

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const MONDAY = Date.UTC(2026, 5, 1);

test.each([
  ["within one day", 10, 20, [[10, 20]]],
  [
    "over midnight, the later one first",
    10,
    33,
    [
      [24, 33],
      [10, 24],
    ],
  ],
] as const)("pieces of a span %s", (_, from, to, pieces) => {
  // Hours are counted from Monday's midnight, so 33 is nine o'clock on Tuesday. Ends are rounded
  // up to the full hour: a piece that ends a millisecond before midnight reads as 24.
  const found = dayPieces({ from: MONDAY + from * HOUR, to: MONDAY + to * HOUR });
  expect(
    found.map((piece) => [piece.from, Math.ceil(piece.to / HOUR) * HOUR].map((at) => (at - MONDAY) / HOUR)),
  ).toEqual(pieces);
});

/**
 * The clock stands one hour into the fourth day and the track has no end, so it touches days 0 to
 * 3. `fails` picks by start time which readings throw.
 */
function made(fails: (from: number) => boolean = () => false) {
  const clock = { now: MONDAY + 3 * DAY + HOUR };
  const asked: number[] = [];
  const timers: (() => void)[] = [];
  const history = new PlotHistory({
    runner: AT_ONCE,
    now: () => clock.now,
    isHidden: () => false,
    // Timers are collected and not run; a test calls them itself. `push` returns a number, which
    // serves as the timer's id.
    setTimer: (run) => timers.push(run),
    read: async (_target, from, to) => {
      asked.push(Math.floor((from - MONDAY) / DAY));
      if (fails(from)) throw new Error("unreadable");
      // Two frames, at the ends of the piece, and one depth per reading: this is where the
      // expected two buckets a day and four depth points come from.
      const frames = [from, to].map((t) => ({ t, trueWindMeanKt: 10, trueWindGustKt: 12, trueWindDirDeg: 200 }));
      return { observations: { frames, depths: [{ t: from, depthM: 4 }], events: [] }, fixes: [] };
    },
  });
  const track = { id: "a", start: MONDAY + HOUR, end: null } as ListedTrack;
  return { asked, clock, history, timers, track };
}

test("the newest day is drawn first, and only it is read again as the track goes on", async () => {
  const { asked, clock, history, timers, track } = made();
  const seen: string[] = [];
  history.changed.add(() => seen.push(`${history.state.kind} ${history.buckets.length}`));
  await history.show({ kind: "track", track, title: "" });
  expect(asked).toEqual([3, 2, 1, 0]);
  // Two buckets are added with each earlier day, and the state turns to "shown" with the last of
  // them.
  expect(seen).toEqual(["reading 0", "earlier 2", "earlier 4", "earlier 6", "shown 8"]);
  expect(history.charts.map(({ id, lines }) => [id, lines[0]?.points.length])).toEqual([["depth", 4]]);

  clock.now += HOUR;
  history.heard();
  history.heard();
  // Two calls of `heard` in a row must share one timer.
  expect(timers).toHaveLength(1);
  seen.length = 0;
  timers[0]?.();
  // Still eight buckets: the newest day's are replaced and not added again. It is polled because
  // the timer's callback does not hand back its reading to wait for.
  await expect.poll(() => seen).toEqual(["shown 8"]);
  expect(asked).toEqual([3, 2, 1, 0, 3]);
});

test("an unreadable day keeps those after it; without any, nothing is shown", async () => {
  // Day 0 alone fails, so three days of two buckets remain and the history is cut at the start of
  // day 1.
  const cut = made((from) => from < MONDAY + DAY);
  await cut.history.show({ kind: "track", track: cut.track, title: "" });
  expect(cut.history.state).toEqual({ kind: "cut", from: MONDAY + DAY });
  expect(cut.history.buckets).toHaveLength(6);
  const lost = made(() => true);
  await lost.history.show({ kind: "recent" });
  expect(lost.history.state).toEqual({ kind: "failed" });
});

test("a week aboard a shared boat has her newest readings too, though one answer holds some thousands", async () => {
  const ANSWER_MAX = 5000;
  const MINUTE = 60_000;
  const rpc = async (_: string, { p_from, p_to }: { readonly p_from: number; readonly p_to: number }) => {
    const first = Math.ceil(p_from / MINUTE);
    // Both ends count, and an answer stops at 5000 rows without saying that more exist.
    const count = Math.min(ANSWER_MAX, Math.floor(p_to / MINUTE) - first + 1);
    const rows = Array.from({ length: count }, (_, i) => {
      const sample_at = new Date((first + i) * MINUTE).toISOString();
      return { vessel_id: "a", sample_at, heel_deg: 1 };
    });
    return { data: rows, error: null, status: 200 };
  };
  // The cast lets the reader be built with just the client's `rpc` and the runner.
  const reads = new PlotHistoryReads({ client: { rpc }, runner: AT_ONCE } as never);
  const to = MONDAY + 7 * DAY;
  const { observations } = await reads.read({ kind: "boat", id: "a", title: "" }, MONDAY, to, false);
  const times = observations.frames.map(({ t }) => t);
  // Seven days by the minute with both ends are 7 × 1440 + 1 = 10,081 readings, which takes at
  // least three answers. The equal size of the set shows that no minute comes twice where two
  // answers meet.
  expect([times.length, new Set(times).size, times[0], times.at(-1)]).toEqual([10_081, 10_081, MONDAY, to]);
});
