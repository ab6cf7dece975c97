/*
 * Checks when `TideLookup` asks for a model, what it answers meanwhile, and how it waits after
 * failures. The `model` function given to it records each request in `asked` and leaves it open,
 * so a test decides when and how it ends. `answer` settles the newest request, and `settled`
 * collects what the lookup reports back.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TideModel } from "../../../src/tide/tideModel.ts";
import { TideLookup } from "./tideLookup.ts";

const MODEL: TideModel = { kind: "uk-envelope", z0: 2 };
const known = { state: "known", model: MODEL };
const pending = { state: "unknown", why: "pending" };
const failed = { state: "unknown", why: "failed" };

interface Asked {
  readonly lon: number;
  readonly signal: AbortSignal;
  readonly resolve: (model: TideModel | null) => void;
  readonly reject: (error: Error) => void;
}

let asked: Asked[];
let settled: boolean[];
let lookup: TideLookup;

beforeEach(() => {
  // Must come before the lookup is made: its constructor takes `Date.now` as it is then, and with
  // the real one its clock would not follow the fake timers.
  vi.useFakeTimers();
  asked = [];
  settled = [];
  lookup = new TideLookup({
    model: (lon, _, signal) => new Promise((resolve, reject) => asked.push({ lon, signal, resolve, reject })),
    retryMs: (failures) => failures * 1000,
    settled: (ok) => settled.push(ok),
  });
});
afterEach(() => vi.useRealTimers());

const answer = async (with_: TideModel | null | Error) => {
  const last = asked.at(-1);
  if (with_ instanceof Error) last?.reject(with_);
  else last?.resolve(with_);
  // Moves no time, but lets the promise callbacks run in which the lookup takes the answer in.
  await vi.advanceTimersByTimeAsync(0);
};

test("one lookup serves a place and all about it, for an hour", async () => {
  expect([lookup.at(0, 50), lookup.at(0.001, 50)]).toEqual([pending, pending]);
  await answer(MODEL);
  expect(lookup.at(0.002, 50)).toEqual(known);
  expect(asked).toHaveLength(1);
  // At exactly one hour the answer is no longer fresh, so the next `at` starts a second request
  // while it still returns the old tide.
  vi.advanceTimersByTime(3_600_000);
  expect(lookup.at(0, 50)).toEqual(known);
  await answer(new Error("offline"));
  // The old answer goes on serving.
  expect([lookup.at(0, 50), asked.length, settled]).toEqual([known, 2, [true, false]]);
  expect(lookup.lastAnswer()).toEqual({ place: { lon: 0, lat: 50 }, source: known });
});

test("a tide that is known stays, though a later release has none here", async () => {
  lookup.at(0, 50);
  await answer(MODEL);
  vi.advanceTimersByTime(3_600_000);
  lookup.at(0, 50);
  // An empty answer keeps the held tide but renews its time, so the `at` that follows asks nothing
  // more.
  await answer(null);
  expect([lookup.at(0, 50), asked.length]).toEqual([known, 2]);
  lookup.at(1, 50);
  await answer(null);
  expect(lookup.at(1, 50)).toEqual({ state: "none" });
});

test("a failed place waits longer each time, and is then tried by itself", async () => {
  lookup.at(0, 50);
  for (const [count, waitMs] of [1000, 2000, 3000].entries()) {
    await answer(new Error("offline"));
    vi.advanceTimersByTime(waitMs - 1);
    expect([lookup.at(0, 50), asked.length]).toEqual([failed, count + 1]);
    // The last millisecond fires the lookup's own timer, which asks again without a call of `at`.
    // The failure count goes on, so the waits grow from 1000 to 2000 and 3000 ms.
    vi.advanceTimersByTime(1);
    expect(asked).toHaveLength(count + 2);
  }
  await answer(null);
  expect(lookup.at(0, 50)).toEqual({ state: "none" });
});

test.each([0, -86_400_000])(
  "who comes back to a failed place need not ask twice, the clock set by %d ms",
  async (byMs) => {
    lookup.at(0, 50);
    await answer(new Error("offline"));
    lookup.release();
    vi.advanceTimersByTime(300);
    vi.setSystemTime(Date.now() + byMs);
    // The release ended the timer but not the record of the failure, so this call sets the timer
    // for the rest: 700 ms. With the clock a day back the rest would be over a day, and it is held
    // to the full wait of 1000 ms.
    expect(lookup.at(0, 50)).toEqual(failed);
    vi.advanceTimersByTime(1000);
    expect(asked).toHaveLength(2);
    await answer(MODEL);
    expect(lookup.at(0, 50)).toEqual(known);
  },
);

test("another place takes the lookup over, and what comes late or after a release changes nothing", async () => {
  lookup.at(0, 50);
  lookup.at(1, 50);
  expect(asked.map(({ signal }) => signal.aborted)).toEqual([true, false]);
  // The request was aborted, yet it can still resolve here. The lookup drops it because another
  // one is running by now.
  asked[0]?.resolve(MODEL);
  await vi.advanceTimersByTimeAsync(0);
  expect(settled).toEqual([]);
  lookup.release();
  await answer(MODEL);
  expect([settled, lookup.at(1, 50)]).toEqual([[], pending]);
});
