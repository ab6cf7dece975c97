/*
 * Checks how the simulated boat moves at anchor, adrift and under sail, on times passed in as
 * numbers. Asking for her state also moves her on to that time, so each test has a boat of its
 * own. At anchor and adrift, distances are measured from the bay's middle, where her anchor
 * starts.
 */
import { describe, expect, it } from "vitest";
import { distanceM } from "../../src/geo.ts";
import { OBJECTS } from "../data/area.ts";
import { type BoatNow, SimulatedBoat } from "./simulatedBoat.ts";

const T = Date.UTC(2026, 5, 1);
const MINUTE_MS = 60_000;

/** How she fares every minute from then on. */
function watch(boat: SimulatedBoat, fromMs: number, minutes: number): BoatNow[] {
  return Array.from({ length: minutes + 1 }, (_, i) => boat.at(fromMs + i * MINUTE_MS));
}

const spanOf = (values: number[]) => Math.max(...values) - Math.min(...values);

describe("the simulated boat", () => {
  it("swings about her anchor while the tide rises and falls under her", () => {
    const day = watch(new SimulatedBoat(T), T, 1440);
    const distances = day.map((now) => distanceM(OBJECTS.westBay, now));
    expect(Math.max(...distances)).toBeLessThan(41);
    expect(Math.min(...distances)).toBeGreaterThan(10);
    expect(spanOf(day.map(({ lat }) => lat)) * 111_000).toBeGreaterThan(20);
    const depths = day.map(({ depthM }) => depthM);
    expect(Math.min(...depths)).toBeGreaterThan(8);
    expect(spanOf(depths)).toBeGreaterThan(2);
    expect(Math.max(...day.map(({ speedMps }) => speedMps))).toBeLessThan(0.6);
  });

  it("lives on at once when the computer's clock is set back", () => {
    const boat = new SimulatedBoat(T);
    // A single step of one second ends at the earlier time; she does not wait for T.
    const [before, after] = watch(boat, T - 60 * MINUTE_MS, 1);
    expect([before?.timeMs, after?.timeMs]).toEqual([T - 60 * MINUTE_MS, T - 59 * MINUTE_MS]);
  });

  it("drags towards the shore and stays there, and sails away", () => {
    const boat = new SimulatedBoat(T);
    boat.at(T);
    boat.drag();
    const dragged = watch(boat, T, 120);
    // Five minutes at 0.4 m/s drag the anchor up to 120 m; a missing sample would count as 0 m and
    // fail.
    expect(distanceM(OBJECTS.westBay, dragged[5] ?? OBJECTS.westBay)).toBeGreaterThan(100);
    expect(dragged.at(-1)?.depthM).toBeLessThan(3);
    const from = T + 120 * MINUTE_MS;
    boat.sail(270, 3);
    const sailed = watch(boat, from, 2);
    // The first look takes no step, so 120 steps of 3 m count: 360 m, give or take 5.
    expect(distanceM(sailed[0] ?? OBJECTS.westBay, sailed[2] ?? OBJECTS.westBay)).toBeCloseTo(360, -1);
    expect(sailed[2]).toMatchObject({
      headingDeg: 270,
      courseDeg: expect.closeTo(270, 1),
      speedMps: expect.closeTo(3, 1),
    });
  });
});
