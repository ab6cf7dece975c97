/*
 * Lets two tabs compete for one made lock and follows what the waiting one hears of the other.
 * Pulses are sent by hand and time is moved by hand, so silence begins exactly when the test stops
 * pulsing.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WATCH_PULSE } from "../../src/coreHost/watchPulse.ts";
import { holdWatch } from "./watchLock.ts";

/** One lock for all, as the browser keeps it, and a channel without delay. */
const channels = new Set<{ onmessage?: () => void }>();
class MadeChannel {
  onmessage?: () => void;
  constructor() {
    channels.add(this);
  }
  close(): void {
    channels.delete(this);
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  let last = Promise.resolve();
  const request = (_name: string, run: () => Promise<void>) => {
    // Each request starts when the one before it has settled, which happens only once its holder
    // gives up.
    last = last.then(run);
    return last;
  };
  vi.stubGlobal("navigator", { locks: { request } });
  vi.stubGlobal("BroadcastChannel", MadeChannel);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a tab that waits says when the one that watches falls silent, and takes over when that gives up", async () => {
  // Gets the lock before the hand-over time is up, so it never opens a channel.
  const giveUp = await holdWatch(() => {});
  const heard: string[] = [];
  const turn = holdWatch((tab) => heard.push(tab)).then(() => heard.push("mine"));
  const pulse = () => {
    for (const channel of channels) channel.onmessage?.();
  };
  for (let i = 0; i < 10; i += 1) {
    await vi.advanceTimersByTimeAsync(WATCH_PULSE.everyMs);
    pulse();
  }
  // Ten pulses give one word, as only a change is told.
  expect(heard).toEqual(["watches"]);
  // Silence is noticed at a check, one every 5000 ms, so up to that much is added to the limit.
  await vi.advanceTimersByTimeAsync(WATCH_PULSE.silentMs + 5001);
  expect(heard).toEqual(["watches", "silent"]);
  pulse();
  giveUp();
  await turn;
  expect(heard).toEqual(["watches", "silent", "watches", "mine"]);
  // Taking over closes the waiting tab's channel too.
  expect(channels.size).toBe(0);
});
