/*
 * Checks the gate's decision as a table of facts and expected states, then how a phone's answer
 * becomes a yes or no about its watch. Failure and silence must both end as no, since the gate
 * waits for that answer before it offers the sign-in form.
 */
import { afterEach, expect, test, vi } from "vitest";
import { nativeWatchRuns } from "./nativeWatch.ts";
import { type GateFacts, type GateState, gateState } from "./signInGate.ts";

/**
 * Each row overrides only what it is about. Left as it is, deviceWatch null means not asked yet,
 * which gives "ask".
 */
const fresh: GateFacts = { signedIn: false, sessionLost: false, app: "none", watchActive: false, deviceWatch: null };

test.each<[string, Partial<GateFacts>, GateState]>([
  ["nobody is signed in: the device's watch is asked for first", {}, "ask"],
  ["signed in", { signedIn: true, sessionLost: true }, "app"],
  ["the device does not watch", { deviceWatch: false }, "login"],
  ["the device watches: no sign-in is needed", { deviceWatch: true }, "app"],
  ["the device watches, and the application still loads", { deviceWatch: true, app: "loading" }, "keep"],
  ["signed out over a running watch", { app: "up", watchActive: true }, "conceal"],
  ["session lost over a running watch", { app: "up", watchActive: true, sessionLost: true }, "conceal"],
  ["session lost without a watch", { app: "up", sessionLost: true }, "keep"],
  ["session lost before anything was loaded", { sessionLost: true, deviceWatch: false }, "login"],
  ["signed out without a watch", { app: "up" }, "login"],
])("%s", (_, facts, state) => {
  expect(gateState({ ...fresh, ...facts })).toBe(state);
});

afterEach(() => {
  vi.useRealTimers();
});

// The third row has armed.anchor set but no anchor position in drag, and that doesn't count as a
// watch. An armed sounder does, even without an anchor.
test.each([
  [{ drag: { anchor: { lat: 1, lon: 2 } } }, true],
  [{ drag: { anchor: null }, armed: { grounding: false, sounder: true } }, true],
  [{ drag: { anchor: null }, armed: { anchor: true, grounding: false, sounder: false } }, false],
  [null, false],
])("a phone that answers %j watches: %s", async (state, runs) => {
  expect(await nativeWatchRuns({ call: async () => state })).toBe(runs);
});

test("a phone that fails or stays silent does not watch", async () => {
  expect(await nativeWatchRuns({ call: () => Promise.reject(new Error("gone")) })).toBe(false);
  vi.useFakeTimers();
  const silent = nativeWatchRuns({ call: () => new Promise(() => {}) });
  // 2999 ms and then 2 more step over a limit of 3000 ms. The race yields "waits" only while the
  // call is still pending.
  await vi.advanceTimersByTimeAsync(2999);
  const before = await Promise.race([silent, Promise.resolve("waits")]);
  await vi.advanceTimersByTimeAsync(2);
  expect([before, await silent]).toEqual(["waits", false]);
});
