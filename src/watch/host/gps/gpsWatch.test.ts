/*
 * Drives GpsWatch on a clock and timers moved by hand, and checks what it logs and asks for, and
 * when. Inputs go in directly, time is then passed on, and what the watch gives out is gathered as
 * lines in one list. Where a test replaces the watch midway, its state goes through JSON text, as
 * the next engine gets nothing else from the old one.
 */
import { beforeEach, expect, it } from "vitest";
import { DeadlineTimers } from "../../../phone/deadlineTimers.ts";
import type { LivenessVerdict } from "../../alarms/liveness.ts";
import { GpsWatch } from "./gpsWatch.ts";
import { locationFix } from "./locationFix.ts";

/**
 * Changed in place and never replaced, since the timers and the watch hold this same object.
 */
const clock = { t: 0, m: 0 };
let timers: DeadlineTimers;
let gps: GpsWatch;
/** What was logged and asked, each with its second. */
let told: string[];

const FACTS = { registered: true, watchUsesGps: true, anchor: true, request: "precise 1 s" };
const facts = (fields: object = {}) => gps.input({ kind: "gps-watch", facts: { ...FACTS, ...fields } });

/**
 * Rows go before requests, so a kick stands ahead of its renewal in the same second. A missing
 * reason joins as an empty text, and the trim takes off the space it leaves.
 */
function look(): void {
  const { rows, requests } = gps.take();
  for (const { kind, action, reason } of rows) told.push([clock.m / 1000, kind, action, reason].join(" ").trim());
  for (const request of requests)
    told.push(`${clock.m / 1000} ${request.kind === "event" ? request.name : request.op}`);
}

/**
 * Stops at each deadline in turn, so that a line bears the second it arose in, and a timer set by
 * another one still runs if it falls due in time. The clock is not turned back for an overdue
 * deadline.
 */
function passTo(second: number): void {
  for (let at = timers.next(); at !== null && at <= second * 1000; at = timers.next()) {
    clock.m = Math.max(clock.m, at);
    clock.t = clock.m;
    timers.run(at);
    look();
  }
  clock.m = second * 1000;
  clock.t = clock.m;
}

beforeEach(() => {
  Object.assign(clock, { t: 0, m: 0 });
  timers = new DeadlineTimers(clock);
  gps = new GpsWatch(clock, timers);
  told = [];
});

it("has a silent request renewed, ever more seldom, until fixes resume", () => {
  facts();
  passTo(1400);
  const kicks = told.filter((line) => line.endsWith("kick")).map((line) => Number.parseInt(line, 10));
  // The gaps grow from 80 to 140, 260 and 500 seconds; the next kick comes 620 seconds later, at
  // 1615.
  expect(kicks).toEqual([15, 95, 235, 495, 995]);
  passTo(1615);
  expect(told.at(-1)).toBe("1615 renew");
  passTo(1620);
  gps.fix();
  look();
  expect(told.at(-1)).toBe("1620 gps-watchdog resumed");
  told = [];
  // The fix at 1620 sets the wait back to the first 15 seconds, so 1634 is still silent.
  passTo(1634);
  expect(told).toEqual([]);
  passTo(1635);
  expect(told).toEqual(["1635 gps-watchdog kick", "1635 renew"]);
});

it("has a silent request renewed by the next engine where the one that wanted it ended first", () => {
  facts();
  clock.m = 15_000;
  // Nothing is taken from the first engine after this, so its renewal is still pending when the
  // state is carried over. The kick's log row does not come along.
  timers.run(clock.m);
  const carry = JSON.parse(JSON.stringify(gps.carry()));
  gps = new GpsWatch(clock, new DeadlineTimers(clock));
  gps.restore(carry);
  look();
  expect(told).toEqual(["15 renew"]);
});

it("asks again for a refused hold, in another engine too", () => {
  const error = { class: "SecurityException", message: "denied" };
  gps.input({ kind: "gps-hold", hold: "watch", error });
  passTo(60);
  gps.input({ kind: "gps-hold", hold: "watch", error });
  const carry = JSON.parse(JSON.stringify(gps.carry()));
  timers = new DeadlineTimers(clock);
  gps = new GpsWatch(clock, timers);
  gps.restore(carry);
  // The second refusal at 60 is followed by a wait of 120 seconds, twice the first, which the new
  // engine keeps. Once the hold succeeds, nothing more is asked.
  passTo(180);
  gps.input({ kind: "gps-hold", hold: "watch", error: null });
  passTo(1000);
  expect(told).toEqual(["60 gps-watchdog hold-failed", "60 hold", "180 hold"]);
});

it("logs a gap from its start to its end", () => {
  facts();
  gps.fix();
  // The clock jumps without running the timers, so the rows come from the outputs and fixes alone.
  Object.assign(clock, { t: 61_000, m: 61_000 });
  const liveness = { stall: "NONE", gps: { ageMs: 61_000, off: false, lastFixM: 0 } } as LivenessVerdict;
  gps.output({ liveness });
  gps.output({ liveness: { ...liveness, stall: "NO_GPS", chimed: true } });
  gps.fix();
  gps.fix();
  const { rows, requests } = gps.take();
  // The gap counts from the last fix at 0, not from when it was noticed at 61 seconds. The second
  // output and the second fix add no further row.
  expect(rows.filter(({ kind }) => kind === "gps-gap")).toMatchObject([
    { action: "start", ageMs: 61_000, watches: "anchor" },
    { action: "end", durationMs: 61_000, alarmed: true, reason: "fix-resumed", request: "precise 1 s" },
  ]);
  expect(requests).toHaveLength(1);
  expect(requests[0]).toMatchObject({ reason: expect.stringMatching(/^startTimeMs=\d+ .* request="precise 1 s"$/) });
});

it("takes a position's own time, and none whose time is unknown", () => {
  const location = { lat: 1, lon: 2, takenNs: 5, ageNs: 1_999_999, wallMs: 1000, gpsTime: 990, satellites: 9 };
  // The age of 1,999,999 ns counts as 1 whole millisecond, so 1000 becomes 999; rounding would
  // give 998. The GPS time of 990 is not used for it.
  expect(locationFix(location)).toMatchObject({ kind: "fix", fixTime: 999, sats: 9, source: "gps" });
  expect(locationFix({ ...location, takenNs: 0 })).toBeUndefined();
  expect(locationFix({ ...location, ageNs: -1 })).toBeUndefined();
});
