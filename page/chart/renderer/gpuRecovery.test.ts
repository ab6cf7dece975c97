/*
 * Plays losses and returns of the context on a bare event target under fake timers, and collects
 * what the callback is told.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { recoverGpuContext } from "./gpuRecovery.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a graphics processor that does not come back is told after a while, and when it does", () => {
  const canvas = new EventTarget();
  const nothing = () => {};
  const inner = { _render: nothing, _setupPainter: nothing, _update: nothing, _maxCanvasSize: [4096, 4096] };
  const map = { ...inner, getCanvas: () => canvas, on: nothing, resize: nothing } as unknown as MapRenderer;
  const told: boolean[] = [];
  recoverGpuContext(map, (isGone) => told.push(isGone));
  const pass = (event: string, ms: number) => {
    canvas.dispatchEvent(new Event(event));
    vi.advanceTimersByTime(ms);
    // Emptied at each step, so that a step shows only what was told during it.
    return told.splice(0);
  };
  // 9000 ms is short of the limit of 10,000, and the return clears the timer: the minute after it
  // adds no `true`.
  expect([pass("webglcontextlost", 9000), pass("webglcontextrestored", 60_000)]).toEqual([[], [false]]);
  expect([pass("webglcontextlost", 10_000), pass("webglcontextrestored", 0)]).toEqual([[true], [false]]);
});
