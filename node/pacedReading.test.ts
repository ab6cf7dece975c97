/*
 * Drives pacedReading with a source that records its calls and a flag that says whether the reader
 * is behind, on fake timers.
 */
import { afterEach, expect, test, vi } from "vitest";
import { pacedReading } from "./pacedReading.ts";

afterEach(() => {
  vi.useRealTimers();
});

test("reading pauses once while the reader is behind, and goes on when it is not", () => {
  vi.useFakeTimers();
  let isBehind = false;
  const done: string[] = [];
  const read = pacedReading({ pause: () => done.push("pause"), resume: () => done.push("resume") }, () => isBehind);
  read();
  isBehind = true;
  // What was already under way still comes.
  for (let i = 0; i < 3; i += 1) read();
  // About fifty looks, 20 ms apart, find it still behind; none may pause again.
  vi.advanceTimersByTime(1000);
  expect(done).toEqual(["pause"]);
  isBehind = false;
  vi.advanceTimersByTime(1000);
  read();
  expect(done).toEqual(["pause", "resume"]);
});
