/*
 * Runs a real BoatStep on stubbed parts and reads what reaches the drawing and the camera.
 * `stepOf` ties them together: its vessel writes the courses it is given into an object that the
 * test reads afterwards, while the shared `frame` mock keeps the camera's arguments. Speed, vessel
 * and anchor are what the cases vary.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { BoatStep, type BoatStepParts } from "./boatStep.ts";

const AT = { lat: 46.83, lon: -29.99 };
const frame = vi.fn((_at: unknown, _cog: number | null, _me: unknown, _isAtRest: boolean) => true);

/** A device in a boat that moves with so many metres a second to the west, aboard a vessel of the user's or none. */
function stepOf(sogMps: number, isAboard: boolean, isAnchored = false) {
  const filter = {
    velocity: { ve: -sogMps, vn: 0 },
    course: () => ({ cog: 270, sog: sogMps }),
    motion: () => ({}),
  };
  const courses = { boat: null as number | null, device: null as number | null };
  const vessel = {
    ...{ setVesselHull() {}, fadeVessel() {} },
    setVessel: ({ cogDeg }: { cogDeg: number | null }) => {
      courses.boat = cogDeg;
      return true;
    },
    setPhoneDot: (_at: unknown, me: { cogDeg: number } | null) => {
      courses.device = me?.cogDeg ?? null;
      return true;
    },
  };
  const step = new BoatStep({
    ...{ boat: { place: null }, vessel, follow: { frame }, awaDeg: () => null, isAnchored: () => isAnchored },
    source: {
      choose: () => null,
      // The boat has a place just when the user has a vessel; without one the step draws the
      // device from `own` instead.
      boatFromForHud: () => (isAboard ? { ...AT, bowOffsetM: 6 } : null),
      motion: { filter },
    },
    positions: {
      state: () => null,
      own: () => ({ ...AT, time: Date.now(), origin: "self" }),
      ownGpsNone: () => false,
      ownFilter: filter,
    },
    settings: { vessels: isAboard ? { active: {} } : {}, params: {} },
    isDrawnAlready: () => false,
    placedBy: () => undefined,
  } as unknown as BoatStepParts);
  return { step, courses };
}

// Forgets the calls but keeps the answer `true`, so that the count of three belongs to one test.
beforeEach(() => frame.mockClear());

test("the camera follows in each step, also when something was drawn anew", () => {
  const { step } = stepOf(0, false);
  for (const timeMs of [0, 100, 200]) expect(step.run({ timeMs, input: true })).toBe(true);
  expect(frame).toHaveBeenCalledTimes(3);
});

// In the third case the anchor decides, not the speed: within its circle the step takes the boat's
// motion as null, even at 1.2 m/s.
test.each<[string, Parameters<typeof stepOf>, "boat" | "device", number | null]>([
  ["a boat that sails", [3, true], "boat", 270],
  ["one that swings before her watch is set", [0.4, true], "boat", null],
  ["one that a gust takes across her anchor's circle", [1.2, true, true], "boat", null],
  ["a device in a boat that is no vessel here, and sails", [3, false], "device", 270],
  ["the same at anchor", [0.4, false], "device", null],
])("%s: where its course leads", (_, made, who, cogDeg) => {
  const { step, courses } = stepOf(...made);
  step.run({ timeMs: 0, input: true });
  expect(courses[who]).toBe(cogDeg);
  // A new step holds no earlier course, so without motion the camera gets null as well.
  const [, courseUp, , isAtRest] = frame.mock.lastCall ?? [];
  expect([courseUp, isAtRest]).toEqual([cogDeg, cogDeg === null]);
});
