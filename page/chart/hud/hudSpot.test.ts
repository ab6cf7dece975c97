/*
 * Drives HudSpot through a real DepthProbes under fake timers, with `post` standing in for the
 * worker and answers fed back through `probes.take`. The first test lets a FrameScheduler decide
 * when to look again. The second calls `setHudSpot` once a second and releases the answers by
 * hand, so that they come late.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { emptyProbeResult, type ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { DepthProbes } from "../compute/depthProbes.ts";
import { FrameScheduler } from "../frame/frameScheduler.ts";
import { HudSpot } from "./hudSpot.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const PLACE = { lon: 2, lat: 46 };

it("is asked for again on a page at rest, soon while depths load, then as the tide goes on", () => {
  const asked: number[] = [];
  const shown: (ProbeAnswer | null)[] = [];
  const startedAt = Date.now();
  const probes = new DepthProbes({
    post: (message) => {
      if (message.type !== "probe") return;
      asked.push(Date.now() - startedAt);
      // `asked` already counts this request: the first two answers are still loading, and from the
      // third on the depth is settled.
      const state = asked.length < 3 ? { winState: "loading" as const } : { known: true, water: true, currentDepth: 4 };
      const answer = { ...emptyProbeResult({ id: message.id, ...PLACE }, "", "known", true), ...state };
      setTimeout(() => {
        // As every answer of the worker does.
        frames.wake(false);
        probes.take(answer);
      }, 50);
    },
  });
  const spot = new HudSpot({
    probes,
    tide: { at: () => ({ state: "none" }) } as never,
    tideMs: (wallMs) => wallMs,
    params: () => ({}) as never,
    show: (answer) => void shown.push(answer),
    wake: () => frames.wake(),
  });
  const frames = new FrameScheduler(
    {
      frame: () => {
        spot.setHudSpot(PLACE, Date.now());
        return false;
      },
      // A time that has passed is no time to wait for: the frame itself asks if it is due.
      due: () => (spot.nextAt > Date.now() ? spot.nextAt : Number.POSITIVE_INFINITY),
      polled: () => false,
    },
    {
      now: () => Date.now(),
      nextFrame: (run) => void setTimeout(() => run(Date.now()), 16),
      setTimer: (run, ms) => setTimeout(run, ms),
      clearTimer: (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
    },
  );
  frames.start();
  vi.advanceTimersByTime(15_000);
  expect(shown.at(-1)?.currentDepth).toBe(4);
  // Unsettled answers are asked again after 1 s, the settled one of second 2 after 10 s more,
  // hence 12.
  expect(asked.map((ms) => Math.round(ms / 1000))).toEqual([0, 1, 2, 12]);
});

it("shows no depth of a place that lies far behind her, and asks on when the clock is set back", () => {
  const shown: (number | null)[] = [];
  const answers: (() => void)[] = [];
  const probes = new DepthProbes({
    post: (message) => {
      if (message.type !== "probe") return;
      const { id, lon, lat } = message;
      // Numbered by request, so that `shown` tells which answer it came from.
      const depth = { known: true, water: true, currentDepth: answers.length + 1 };
      answers.push(() => probes.take({ ...emptyProbeResult({ id, lon, lat }, "", "known", true), ...depth }));
    },
  });
  const spot = new HudSpot({
    probes,
    tide: { at: () => ({ state: "none" }) } as never,
    tideMs: (wallMs) => wallMs,
    params: () => ({}) as never,
    show: (answer) => void shown.push(answer?.currentDepth ?? null),
    wake: () => {},
  });
  // 3 m/s to the north, with answers that take 8 s.
  const sail = (fromS: number, toS: number) => {
    for (let s = fromS; s < toS; s += 1) {
      vi.advanceTimersByTime(1000);
      spot.setHudSpot({ lon: 2, lat: 46 + (3 * s) / 111_200 }, Date.now());
    }
  };
  sail(0, 8);
  answers[0]?.();
  sail(8, 10);
  expect(shown).toEqual([null, 1]);
  sail(10, 12);
  // At 33 m she is beyond the 30 m reach of the first answer. The second, asked at 24 m, is 9 m
  // behind her and counts.
  expect(shown).toEqual([null, 1, null]);
  answers[1]?.();
  expect(shown.at(-1)).toBe(2);

  sail(12, 13);
  answers[2]?.();
  // An hour back, both the last request and the last answer lie in the future. Without a check for
  // that, no request would follow for an hour.
  vi.setSystemTime(Date.now() - 3_600_000);
  sail(13, 15);
  expect(answers.length).toBe(4);
});
