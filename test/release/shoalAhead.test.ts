// A boat on autopilot runs at The Ledge: she is told while she can still stop, and only when the tide makes it a danger.
import { describe, expect, it } from "vitest";
import { DEFAULT_DEPTH_PARAMS } from "../../src/compute/depthAlarmSettings.ts";
import { alarmLookaheadDistanceM } from "../../src/compute/stopping.ts";
import { localDestination } from "../../src/geo.ts";
import type { TideInfo } from "../../src/tide/tideModel.ts";
import { heightAt, OBJECTS } from "../../standin/data/area.ts";
import { DataService } from "../../standin/data/service.ts";
import { DRAFT_M, ReleaseBoat, START_MS } from "./releaseBoat.ts";

/**
 * Runs a boat at The Ledge at three speeds, and compares where the alarm comes with the distance
 * that she needs to stop. towardsTheLedge() places her, run() sails her until the alarm or past
 * the shoal, and metresLeft() measures on the sample ground itself, independently of the core, how
 * far off she would touch. The tide is resolved once, before the tests are set up, because their
 * starting times and water levels come from it.
 */
const { theLedge } = OBJECTS;
const service = new DataService(START_MS);

function tideThere(): TideInfo {
  const boat = new ReleaseBoat(service, theLedge);
  boat.pass(10);
  if (!boat.tide) throw new Error("no tide at The Ledge");
  return boat.tide;
}
const tide = tideThere();

/** She starts a kilometre off, a minute or two before the given time. */
function towardsTheLedge(speed: number, course: number, atMs: number, from = service): ReleaseBoat {
  // The start lies opposite to her course, so that holding the course leads over The Ledge: for
  // course 215 it bears 395, which is 35 degrees.
  const start = localDestination(theLedge.lat, theLedge.lon, 1000, course + 180);
  // At 2.5 m/s the kilometre takes 400 s, so she arrives 340 s after the given time; at 10 m/s, 40
  // s after it.
  const boat = new ReleaseBoat(from, start, atMs - 60_000);
  return Object.assign(boat, { speed, course });
}

/** Runs her until the alarm sounds, or past the shoal. */
function run(boat: ReleaseBoat): boolean {
  // 1400 m is 400 m beyond The Ledge: 560 s at 2.5 m/s, 140 s at 10 m/s.
  boat.pass(Math.ceil(1400 / boat.speed), () => boat.depth?.grounding.alarm === true);
  return boat.depth?.grounding.alarm === true;
}

/** How far she still has to the place where she touches; the water stands so high above mean water. */
function metresLeft({ at, course }: ReleaseBoat, waterM: number, draftM: number): number {
  // Looks ahead metre by metre. Heights count upwards, so water at 1 m over ground at -2 m is 3 m
  // deep, and a draft of 3 m touches. With no such place within a kilometre the answer is
  // Infinity, which fails the upper bound of isInTime().
  for (let on = 0; on < 1000; on += 1) {
    const { lon, lat } = localDestination(at.lat, at.lon, on, course);
    if (waterM - heightAt(lon, lat) <= draftM) return on;
  }
  return Number.POSITIVE_INFINITY;
}

describe.each([
  [2.5, 90],
  [5, 215],
  [10, 0],
])("at %s m/s on course %s", (speed, course) => {
  // The distance that the alarm's own settings call for at this speed; the tests measure against
  // it.
  const stoppingM = alarmLookaheadDistanceM(speed, DEFAULT_DEPTH_PARAMS.groundAlarmSec);
  const isInTime = (left: number) => {
    // A fix comes once a second.
    expect(left).toBeGreaterThan(stoppingM - speed);
    // Upper bound, so that an alarm raised far too early fails as well.
    expect(left).toBeLessThan(stoppingM + 40);
  };

  it("at low water she is told while she can still stop, and not long before", () => {
    const boat = towardsTheLedge(speed, course, tide.lowAt);
    expect(run(boat)).toBe(true);
    expect(boat.device.out.alarm).toMatchObject({ kind: "grounding" });
    // The tide counts from its own datum and the ground from mean water, so z0 is taken off first,
    // as in trueM().
    isInTime(metresLeft(boat, tide.low - tide.z0, DRAFT_M));
    const secondsTold = () => Number(/(\d+) s/.exec(boat.device.out.alarm?.body ?? "")?.[1]);
    const first = secondsTold();
    boat.pass(3);
    // Three seconds on, the time told has to have fallen, but by less than six: from 30 s, to
    // between 25 and 29.
    expect(secondsTold()).toBeGreaterThan(first - 6);
    expect(secondsTold()).toBeLessThan(first);
  });

  it("and also with a computer clock that is six hours wrong, by the hour that the boat's GPS tells", () => {
    const clockAheadMs = 6 * 3_600_000;
    // The start moves by the same six hours, so the GPS, set back by them, still tells low water.
    // With hasGps off, the NMEA sentences are her only source of position.
    const boat = towardsTheLedge(speed, course, tide.lowAt + clockAheadMs);
    Object.assign(boat, { clockAheadMs, hasGps: false });
    expect(run(boat)).toBe(true);
    isInTime(metresLeft(boat, tide.low - tide.z0, DRAFT_M));
  });

  it("at high water she passes over it in peace", () => {
    const boat = towardsTheLedge(speed, course, tide.highAt);
    expect(run(boat)).toBe(false);
    // Shows that the watch was judging while it kept silent.
    expect(boat.depth?.grounding.arm).toBe("armed");
  });

  it("without a tide a deeper boat is told by the depth below mean water", () => {
    // A service of its own, so that its missing tide does not reach the other tests.
    const tideless = new DataService(START_MS);
    Object.assign(tideless, { fault: "missing", faulty: /tide/ });
    const boat = towardsTheLedge(speed, course, tide.highAt, tideless);
    const place = [theLedge.lon, theLedge.lat];
    boat.device.receive({ kind: "tide", place, source: { state: "none" }, stayHours: 24, clockOffsetMs: 0 });
    // Two metres deeper than the draft she was made with, which is why 5 and not DRAFT_M goes into
    // the measurement below, with the water at 0, mean level.
    boat.device.command("anchor.settings", { hullM: 12, draft: 5, alarmUkc: 1, groundAlarmMode: "chart" });
    expect(run(boat)).toBe(true);
    isInTime(metresLeft(boat, 0, 5));
  });
});
