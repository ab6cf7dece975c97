/*
 * Hands MoveSettle the moveend events of a made-up map and counts what its later listeners hear,
 * with fake timers in place of waiting.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { afterEach, expect, test, vi } from "vitest";
import { MoveSettle } from "./moveSettle.ts";

afterEach(() => {
  vi.useRealTimers();
});

test("a move of the user is told right after its last frame; the steps of a camera that follows only together, or once they went far", () => {
  vi.useFakeTimers();
  let hear: (event: object) => void = () => {};
  let x = 0;
  const map = {
    on: (_name: string, heard: typeof hear) => {
      hear = heard;
    },
    getCenter: () => ({ lng: x, lat: 0 }),
    getZoom: () => 12,
    getBearing: () => 0,
    getCanvas: () => ({ clientWidth: 400, clientHeight: 800 }),
    // One unit of longitude is one pixel, so a step of x shifts a fixed place by as much.
    project: ({ lng }: { lng: number }) => ({ x: lng - x + 200, y: 0 }),
  };
  let told = 0;
  new MoveSettle(map as unknown as MapRenderer).add(() => {
    told += 1;
  });
  const step = (px: number, follow: boolean) => {
    x += px;
    const before = told;
    hear(follow ? { follow } : {});
    // The frame that ends a move has enough to do.
    expect(told).toBe(before);
    vi.advanceTimersByTime(1);
    return told;
  };
  expect([step(5, false), step(3, true), step(3, true)]).toEqual([1, 1, 1]);
  // The two steps add up to 6 px, more than the least of 4 px (0.01 of the 400 px side).
  vi.advanceTimersByTime(1000);
  expect(told).toBe(2);
  // Over 40 px, a tenth of that side, the quiet time is not awaited.
  expect(step(50, true)).toBe(3);
  // At anchor, with the camera behind her.
  for (let swing = 0; swing < 6; swing += 1) {
    step(swing % 2 === 0 ? 2 : -2, true);
    vi.advanceTimersByTime(1000);
  }
  expect(told).toBe(3);
});
