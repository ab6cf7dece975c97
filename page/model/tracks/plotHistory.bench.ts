// A track of thirty days in its plots: from the newest day alone to the whole month.
import { bench, describe } from "vitest";
import type { ListedTrack } from "../../../src/track/tripRecord.ts";
import { AT_ONCE } from "../../../src/workRunner.ts";
import { PlotHistory } from "./plotHistory.ts";

const MINUTE = 60_000;
const DAY = 1440 * MINUTE;
const START = Date.UTC(2026, 5, 1);
const track = { id: "a", start: START, end: START + 30 * DAY } as ListedTrack;

/** By the minute, as the store gives a long time. */
const minutes = (from: number, to: number) =>
  Array.from({ length: Math.floor((to - from) / MINUTE) }, (_, i) => {
    // Whole minutes from `from` on, with `to` left out: an hour gives 60 frames, at minutes 0 to
    // 59.
    const t = from + i * MINUTE;
    const speed = 10 + 5 * Math.sin(i / 60);
    return {
      ...{ t, trueWindMeanKt: speed, trueWindGustKt: speed + 4, trueWindDirDeg: i % 360, headingDeg: (i * 3) % 360 },
      ...{ stwKt: 5, apparentWindSpeedKt: speed, apparentWindAngleDeg: 40, heelDeg: 12, trimDeg: 1, pressureHpa: 1013 },
    };
  });

/**
 * Resolves at the first change for which `isEnough` holds; further calls of `resolve` do nothing.
 * A state that is never reached would leave the benchmark waiting.
 */
const historyUpTo = (isEnough: (history: PlotHistory) => boolean) =>
  new Promise<void>((resolve) => {
    // The clock stands at the track's end and the timer never runs what it is given, so no later
    // reading gets into the measurement.
    const history = new PlotHistory({
      ...{ runner: AT_ONCE, now: () => START + 30 * DAY, isHidden: () => false, setTimer: () => 0 },
      read: async (_target, from, to) => ({
        observations: { frames: minutes(from, to), depths: [], events: [] },
        fixes: [],
      }),
    });
    // Added before `show` is called, so that the first changes are heard too.
    history.changed.add(() => {
      if (isEnough(history)) resolve();
    });
    void history.show({ kind: "track", track, title: "" });
  });

describe("a track of 30 days", () => {
  bench("its last day (aim: within half a second, the store's reading included)", () =>
    historyUpTo(({ state }) => state.kind === "earlier"),
  );
  // With `time` at 0 the five iterations set the length of the run, as each one goes through all
  // 30 days.
  bench("all of it", () => historyUpTo(({ state }) => state.kind === "shown"), { iterations: 5, time: 0 });
});
