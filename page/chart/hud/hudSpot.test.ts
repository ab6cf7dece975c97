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
  expect(asked.map((ms) => Math.round(ms / 1000))).toEqual([0, 1, 2, 12]);
});
