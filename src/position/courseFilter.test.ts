/*
 * Sails a made-up boat past the filter, fix by fix, and checks which velocity it holds, shows and
 * hands to the alarms. The track and the speed that a fix claims are set apart, so that a test can
 * let the two disagree. Time counts twice: a fix carries when it was observed, and `update` is
 * told when it was received, from which the held motion ages. The filter remembers earlier fixes,
 * so their order matters.
 */
import { describe, expect, it } from "vitest";
import { localDestination } from "../geo.ts";
import { alarmMotionFrom, CourseFilter, courseOf } from "./courseFilter.ts";
import { fixVelocity, smoothVelocity } from "./velocityFilter.ts";

const START = { lat: 10, lon: -60 };

/** A fix of a boat that sails east at `trackMps` and says she makes `speed`. */
function fixAt(
  seconds: number,
  trackMps: number,
  { speed = trackMps, heading = 90, accuracy = 5 as number | null } = {},
) {
  // The place follows `trackMps` alone; `speed` and `heading` are mere claims. A track of 0 with a
  // speed of 20 is a boat at rest whose GPS says 20 m/s.
  return {
    ...localDestination(START.lat, START.lon, trackMps * seconds, 90),
    time: seconds * 1000,
    accuracy,
    speed,
    heading,
  };
}

function sail(seconds: readonly number[], trackMps: number, options = {}, filter = new CourseFilter()) {
  // Places count from second 0 whatever the call, so handing the filter back in with later seconds
  // continues the same voyage.
  for (const s of seconds) filter.update(fixAt(s, trackMps, options), s * 1000);
  return filter;
}

const upTo = (last: number) => Array.from({ length: last + 1 }, (_, s) => s);

describe("a new velocity", () => {
  it("waits until a chord tells it from a boat at rest, and is then taken whole", () => {
    const filter = sail(upTo(4), 2);
    // Zero is also what `velocity` gives when nothing is held, so `awaitingChord` has to tell this
    // from a stop.
    expect(filter.velocity).toEqual({ ve: 0, vn: 0 });
    expect(filter.awaitingChord).toBe(true);
    sail([5, 6], 2, {}, filter);
    expect(filter.awaitingChord).toBe(false);
    expect(filter.velocity.ve).toBeCloseTo(2, 9);
  });

  it("is taken after 10 s when it is too slow ever to be told from rest", () => {
    const filter = sail(upTo(10), 0.5);
    expect(filter.velocity.ve).toBe(0);
    sail([11], 0.5, {}, filter);
    expect(filter.velocity.ve).toBeCloseTo(0.5, 9);
  });

  it("is not believed against the track", () => {
    expect(sail(upTo(12), 0, { speed: 20 }).velocity.ve).toBe(0);
    const filter = sail(upTo(12), 2);
    // One wild speed while the boat goes on as before: 2 m/s can become at most 2 + 10 + 3 + 0.9.
    filter.update(fixAt(13, 2, { speed: 30 }), 13_000);
    expect(filter.velocity.ve).toBeCloseTo(2, 6);
  });

  it("never proves itself by fixes without an accuracy", () => {
    expect(sail(upTo(12), 5, { accuracy: null }).velocity.ve).toBe(0);
  });

  it("must prove itself again after missed fixes, while the held one stands for 10 s", () => {
    const filter = sail(upTo(8), 2);
    // This fix comes 3 s after the last and claims north. Had it been taken, the eastward 2 m/s
    // would have dropped.
    sail([11], 2, { heading: 0 }, filter);
    expect(filter.awaitingChord).toBe(true);
    expect(filter.velocity.ve).toBeCloseTo(2, 6);
  });

  it("proves itself also on a fast line that stutters", () => {
    // Ten fixes a second, but the first four of every twenty are lost: 1.9 s is followed by 2.4 s.
    const heard = upTo(60).filter((tenth) => tenth % 20 > 3);
    const filter = sail(
      heard.map((tenth) => tenth / 10),
      5,
      { accuracy: 8 },
    );
    expect(filter.velocity.ve).toBeCloseTo(5, 6);
  });

  it.each([3, 4, 5])("proves itself also where one fix of %d is lost, from the start and after a rest", (lost) => {
    const isHeard = (s: number) => s % lost > 0;
    expect(sail(upTo(13).filter(isHeard), 2.5).velocity.ve).toBeCloseTo(2.5, 1);
    const rested = new CourseFilter();
    for (const s of upTo(33).filter(isHeard)) {
      // Twenty seconds at rest, then 13 s of sailing. `time` is set anew below, since `fixAt`
      // would stamp the whole rest with 0.
      const sailedS = Math.max(0, s - 20);
      rested.update({ ...fixAt(sailedS, 2.5, { speed: sailedS > 0 ? 2.5 : 0 }), time: s * 1000 }, s * 1000);
    }
    expect(rested.velocity.ve).toBeCloseTo(2.5, 1);
  });

  it("is smoothed into the held one once there is no gap", () => {
    const filter = sail(upTo(8), 2);
    filter.update(fixAt(9, 2, { speed: 3 }), 9000);
    // One second on, a claim of 3 m/s moves the held 2 by 1 − e^(−1/1.5) ≈ 0.49 of the difference,
    // to about 2.49.
    expect(filter.velocity.ve).toBeCloseTo(2 + (1 - Math.exp(-1 / 1.5)), 6);
  });
});

it("passes over a late fix, unless the held velocity is itself long past", () => {
  const late = sail(upTo(8), 2);
  // Observed at 5 s, before the last fix at 8 s. On receipt at 10 s the held velocity is 2 s old
  // and stays; at 20 s, below, it is 12 s old, past the 10 s for which it stands.
  late.update({ ...fixAt(5, 2), speed: 9 }, 10_000);
  expect(late.velocity.ve).toBeCloseTo(2, 6);
  const afterClockSetBack = sail(upTo(8), 2);
  afterClockSetBack.update(fixAt(5, 2), 20_000);
  expect(afterClockSetBack.velocity.ve).toBe(0);
});

it("finds the velocity again after the clock was set back in the middle of a gap", () => {
  const filter = sail([...upTo(8), 11], 2);
  expect(filter.awaitingChord).toBe(true);
  // Observation times jump back an hour while receive times run on from 12 s to 42 s, so only the
  // latter can tell the age of the motion.
  for (const s of upTo(30)) filter.update({ ...fixAt(12 + s, 2), time: s * 1000 - 3_600_000 }, 12_000 + s * 1000);
  expect(filter.awaitingChord).toBe(false);
  expect(filter.motion(false, 42_000)).toEqual({ v: filter.velocity });
});

it("keeps the motion through a change of source, whose first velocity must prove itself", () => {
  const filter = sail(upTo(8), 2);
  filter.sourceChanged();
  // 0.001° of latitude is some 111 m: joined to the old track, the step between antennas would
  // look like a wild speed.
  filter.update({ ...fixAt(9, 2), lat: 10.001, heading: 0 }, 9000);
  expect(filter.awaitingChord).toBe(true);
  expect(filter.motion(false, 9000)).toEqual({ v: filter.velocity });
  expect(filter.velocity.ve).toBeCloseTo(2, 6);
});

it("gives a speed without a course as a motion, which is nothing inside the anchor ring", () => {
  const filter = new CourseFilter();
  expect(filter.motionUntil).toBeNull();
  filter.update({ ...START, time: 0, accuracy: 5, speed: 1.2, heading: null }, 500);
  expect(filter.motion(false, 500)).toEqual({ speed: 1.2 });
  expect(filter.motion(true, 500)).toEqual({ speed: 0 });
  // Counted from the receipt at 500, not the observation at 0: 10 500 is the last millisecond that
  // holds.
  expect(filter.motionUntil).toBe(10_501);
  expect(filter.motion(false, 10_500)).toEqual({ speed: 1.2 });
  expect(filter.motion(false, 10_501)).toBeNull();
  expect(alarmMotionFrom({ v: { ve: 1, vn: 0 } }, true)).toEqual({ v: { ve: 1, vn: 0 } });
});

it("shows a course above 0.25 m/s until the speed is down to 0.15", () => {
  const filter = new CourseFilter();
  const shown = [0.2, 0.3, 0.2, 0.16, 0.14].map((speed, minute) => {
    for (let s = 0; s < 60; s++) filter.update({ ...fixAt(minute * 60 + s, 0), speed }, (minute * 60 + s) * 1000);
    // Asked once a minute, after the smoothing has settled, because `course` itself moves the
    // threshold. So 0.2 is hidden on the way up and shown on the way down.
    return filter.course().cog !== null;
  });
  expect(shown).toEqual([false, true, true, true, false]);
});

it("averages velocities as vectors, over the window only", () => {
  const filter = sail(upTo(20), 2);
  // At 20 000 the window begins with the sample of 15 000, which drops out one millisecond later.
  expect(filter.averaged(5, 20_000)?.sog).toBeCloseTo(2, 6);
  expect(filter.averaged(5, 25_001)).toBeNull();
  // The first proven velocity came at 6 s or just before.
  expect(filter.averageChangesAt(5, 20_000)).toBe(20_001);
  expect(filter.averageChangesAt(5, 25_001)).toBeNull();
});

it.each([
  [null, { speed: null, heading: null }],
  [{ speed: 3 }, { speed: 3, heading: null }],
  [{ v: { ve: 0, vn: 0 } }, { speed: 0, heading: null }],
  [{ v: { ve: 0, vn: -2 } }, { speed: 2, heading: 180 }],
])("reads speed and course out of the motion %j", (motion, expected) => {
  expect(courseOf(motion)).toEqual(expected);
});

it("takes a velocity from speed and course, a stop without one", () => {
  expect(fixVelocity(0, null)).toEqual({ ve: 0, vn: 0 });
  expect(fixVelocity(1, null)).toBeNull();
  expect(fixVelocity(Number.NaN, 90)).toBeNull();
  expect(smoothVelocity({ ve: 0, vn: 4 }, { ve: 1, vn: 0 }, -5, 1000)).toEqual({ ve: 0, vn: 4 });
});
