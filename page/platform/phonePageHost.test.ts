/*
 * Plays a phone with a mocked call and drives the host through fake timers. The long test is one
 * story for a single host: refused, taken, timed out, then a stop that fails. Its steps cannot be
 * reordered, since the host compares each state with what it last asked.
 */
import "../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WatchState } from "../../src/watch/watchState.ts";
import { inTime } from "./nativeHost.ts";
import { PhonePageHost } from "./phonePageHost.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a phone that refuses a watch is asked until it takes it, and the page says so meanwhile", async () => {
  let hears = (_: WatchState) => {};
  const said: (string | null)[] = [];
  const call = vi.fn().mockRejectedValue(Object.assign(new Error("off"), { code: "GPS_OFF" }));
  const onWatchState = (hear: (state: WatchState) => void) => {
    hears = hear;
    return () => {};
  };
  const host = new PhonePageHost({ call }, { onWatchState }, (words) => said.push(words));
  const tell = async (anchor: boolean) => {
    const armed = { anchor, grounding: false, sounder: false, source: null, sourceKey: null };
    // Without `anchorAlarmOn` in the state, the host takes the alarm as on.
    hears({ armed } as unknown as WatchState);
    // No time passes, but the promises behind the call get to settle.
    await vi.advanceTimersByTimeAsync(0);
  };
  await tell(true);
  await tell(true);
  expect([call.mock.calls.length, host.ownsAnchorWatch]).toEqual([1, false]);
  expect(said.at(-1)).toMatch(/^Location is switched off/);

  call.mockResolvedValue(null);
  await vi.advanceTimersByTimeAsync(15_000);
  expect([call.mock.lastCall?.[0], host.ownsAnchorWatch, said.at(-1)]).toEqual(["watch.arm", true, null]);
  // Once the phone has taken the watch no retry is pending, so a minute adds no third call.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(call).toHaveBeenCalledTimes(2);

  call.mockReturnValue(new Promise(() => {}));
  await tell(false);
  await tell(true);
  expect(said.at(-1)).toBeNull();
  // Both hanging calls run out. The stop's failure is dropped, as the arm is the newer wish; the
  // arm's has no known code and gets the general words.
  await vi.advanceTimersByTimeAsync(10_001);
  expect([host.ownsAnchorWatch, said.at(-1)]).toEqual([false, "The anchor watch did not start. Try again."]);

  call.mockRejectedValueOnce(new Error("busy")).mockResolvedValue(null);
  await tell(false);
  expect(said.at(-1)).toBeNull();
  await vi.advanceTimersByTimeAsync(15_000);
  // A refused stop is asked again as well, though the user is told nothing.
  expect(call.mock.calls.slice(-2).map(([method]) => method)).toEqual(["watch.disarm", "watch.disarm"]);
  expect([call.mock.lastCall?.[0], host.ownsAnchorWatch]).toEqual(["watch.disarm", false]);
});

test("a phone's answer that came while the page was busy is in time", async () => {
  vi.useRealTimers();
  const answer = new Promise((resolve) => setTimeout(() => resolve("taken"), 10));
  const taken = inTime(answer, 5);
  // Blocks the event loop for 30 ms, so the 5 ms limit and the 10 ms answer are both overdue when
  // it ends.
  for (const end = performance.now() + 30; performance.now() < end; );
  expect(await taken).toBe("taken");
});
