import { expect, it } from "vitest";
import { FrameLateness } from "./frameLateness.ts";

/** Frames of one member: how long each was under way, and when it was sent. Answers how late each was taken to be. */
function judged(frames: readonly (readonly [sentMs: number, wayMs: number])[], skewMs = 0): number[] {
  const lateness = new FrameLateness();
  return frames.map(([sentMs, wayMs]) =>
    lateness.take("ada", sentMs + skewMs, { t: sentMs + wayMs, m: sentMs + wayMs }),
  );
}

const steady = (fromMs: number, count: number, wayMs = 40) =>
  Array.from({ length: count }, (_, i) => [fromMs + i * 1000, wayMs] as const);

it("tells how late a frame is, however wrong the sender's clock", () => {
  for (const skewMs of [0, -3_600_000, 600_000]) {
    expect(judged([...steady(0, 3), [3000, 540], [4000, 20], [5000, 40]], skewMs)).toEqual([0, 0, 0, 500, 0, 20]);
  }
});

it("still knows after a long silence, however many frames come at once then", () => {
  const silentMs = 420_000;
  const kept = Array.from({ length: 300 }, (_, i) => [10_000 + i * 1000, silentMs - i * 1000] as const);
  const late = judged([...steady(0, 10), ...kept, [10_000 + silentMs, 40]]);
  expect(late.slice(10, 12)).toEqual([silentMs - 40, silentMs - 1040]);
  expect(late.at(-1)).toBe(0);
});

it("takes a clock that was set for what it is after 20 s", () => {
  // The way grows by 10 minutes for all frames from then on, as when the sender's clock is set back.
  const late = judged([...steady(0, 30), ...steady(30_000, 40, 600_040)]);
  const arrived = late.slice(30);
  expect(arrived[0]).toBe(600_000);
  expect(arrived.at(-1)).toBe(0);
  expect(arrived.filter((lateMs) => lateMs > 0).length).toBeLessThanOrEqual(20);
});
