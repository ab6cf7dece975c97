/*
 * Runs the block host against a fake Worker and fake timers, so minutes of pinging pass at once.
 * The fake answers each message by handing it straight back, until the test silences it.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { HostPing } from "../../src/data/blocks/blockChannel.ts";
import { runBlockHost } from "./runBlockHost.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a worker for data blocks that no longer answers is replaced, and one that answers is not", async () => {
  vi.useFakeTimers();
  const started: FakeWorker[] = [];
  class FakeWorker {
    isAlive = true;
    isEnded = false;
    onmessage: ((event: { readonly data: HostPing }) => void) | null = null;
    constructor() {
      started.push(this);
    }
    postMessage(data: HostPing) {
      if (this.isAlive) this.onmessage?.({ data });
    }
    terminate() {
      this.isEnded = true;
    }
  }
  vi.stubGlobal("Worker", FakeWorker);
  runBlockHost("");
  await vi.advanceTimersByTimeAsync(120_000);
  const [first] = started;
  expect([started.length, first?.isEnded]).toEqual([1, false]);
  // Silence alone doesn't set isEnded, only terminate does. So [2, true] shows that the hung
  // worker was ended and just one came in its place.
  if (first) first.isAlive = false;
  await vi.advanceTimersByTimeAsync(120_000);
  expect([started.length, first?.isEnded]).toEqual([2, true]);
});
