/*
 * Runs paceFrames on a small fake map with fake timers, and counts the frames drawn in a span
 * while repaints are asked for steadily. Pacing should show only while tiles are missing and the
 * camera rests.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { afterEach, expect, test, vi } from "vitest";
import { DRAW_AT_ONCE, paceFrames } from "./pacedFrames.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("while tiles arrive frames leave the page as much time as they take", () => {
  vi.useFakeTimers();
  const [FRAME_MS, NEWS_MS, SPAN_MS] = [100, 10, 1000];
  const state = { isMoving: false, isWhole: false };
  const hearers = new Map<string, () => void>();
  let frames = 0;
  let isAsked = false;
  const base = performance.now.bind(performance);
  // Each frame puts the clock 100 ms ahead without running timers, so a frame seems to take that
  // long and the rest after it is as long.
  vi.spyOn(performance, "now").mockImplementation(() => base() + frames * FRAME_MS);
  const map = {
    _render: () => {
      isAsked = false;
      frames += 1;
    },
    triggerRepaint: () => {
      if (!isAsked) setTimeout(() => map._render());
      isAsked = true;
    },
    isMoving: () => state.isMoving,
    areTilesLoaded: () => state.isWhole,
    on: (name: string, hear: () => void) => hearers.set(name, hear),
  };
  paceFrames(map as unknown as MapRenderer);
  setInterval(() => map.triggerRepaint(), NEWS_MS);
  const framesWhile = (now: Partial<typeof state>) => {
    Object.assign(state, { isMoving: false, isWhole: false }, now);
    const before = frames;
    vi.advanceTimersByTime(SPAN_MS);
    return frames - before;
  };
  // With precision -1 the count may differ by less than 5: about 10 frames when paced, about 100
  // when not.
  expect(framesWhile({})).toBeCloseTo(SPAN_MS / FRAME_MS, -1);
  expect(framesWhile({ isMoving: true })).toBeCloseTo(SPAN_MS / NEWS_MS, -1);
  expect(framesWhile({ isWhole: true })).toBeCloseTo(SPAN_MS / NEWS_MS, -1);
  for (const name of ["move", DRAW_AT_ONCE]) {
    // Back to arriving tiles, so that the event has a rest to cut short.
    framesWhile({});
    const before = frames;
    hearers.get(name)?.();
    vi.advanceTimersByTime(1);
    expect(frames).toBe(before + 1);
  }
});
