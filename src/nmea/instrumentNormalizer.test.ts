/*
 * Checks what the normalizer makes of a series of snapshots: whether the speed log is believed,
 * the true wind computed from GPS motion or the reason there is none, and the smoothed apparent
 * wind. Its answers depend on earlier calls, so most tests send several snapshots in order of time
 * and look at the last result. The helpers build a snapshot whose readings share one moment, and a
 * test then shifts or removes a single one.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { OwnFix } from "../position/boatPosition.ts";
import type { TrueWindFrom } from "../settings/boatParams.ts";
import { ObservationClock } from "../time/observationClock.ts";
import { KNOT_MPS } from "../units.ts";
import { InstrumentNormalizer } from "./instrumentNormalizer.ts";
import type { Draft, InstrumentSnapshot } from "./reading.ts";

const T0 = Date.UTC(2026, 5, 1);
const at = (time: number, source: string, talker = "II") => ({ source, talker, time: T0 + time, deviceId: "@local" });
const knots = (speedKt: number) => ({ speedKt, speedMps: speedKt * KNOT_MPS });

/** A boat at 50 N 1 W, with the readings given, all made at that time. */
function boat(
  time: number,
  values: {
    logKt?: number;
    sogKt?: number;
    cog?: number;
    headingDeg?: number;
    wind?: readonly [kt: number, deg?: number];
  },
): InstrumentSnapshot {
  const { logKt, sogKt, cog, headingDeg, wind } = values;
  const snapshot: Draft<InstrumentSnapshot> = { position: { ...at(time, "RMC"), lat: 50, lon: -1 } };
  if (logKt !== undefined) snapshot.stw = { ...at(time, "VHW"), ...knots(logKt) };
  if (sogKt !== undefined) {
    // The course is left out altogether when not given, so that a test can have speed without
    // course.
    snapshot.motion = { ...at(time, "RMC"), sogMps: sogKt * KNOT_MPS, ...(cog !== undefined && { cogTrueDeg: cog }) };
  }
  if (headingDeg !== undefined) snapshot.heading = { ...at(time, "HDT"), trueDeg: headingDeg };
  if (wind)
    snapshot.apparentWind = {
      ...at(time, "MWV"),
      ...knots(wind[0]),
      ...(wind[1] !== undefined && { angleDeg: wind[1] }),
    };
  return snapshot;
}

let normalizer: InstrumentNormalizer;
// The normalizer remembers earlier snapshots, so each test needs a new one.
beforeEach(() => {
  normalizer = new InstrumentNormalizer(new ObservationClock());
});

/**
 * The wall clock and the plain millisecond count advance together here. A test that sets the clock
 * back must call the normalizer itself to move them apart.
 */
const normalize = (snapshot: InstrumentSnapshot, time: number, from: TrueWindFrom = "gps", own: OwnFix | null = null) =>
  normalizer.normalize(snapshot, T0 + time, time, own, from);

describe("the speed log", () => {
  // Sends one snapshot a second, both ends included, and gives the flag after the last. Successive
  // runs in a test continue the same count.
  const run = (from: number, to: number, logKt: number, sogKt = 3) => {
    let last: InstrumentSnapshot = {};
    for (let s = from; s <= to; s++)
      last = normalize(boat(s * 1000, { logKt, sogKt, cog: 0 }), s * 1000, "instruments");
    return last.speedLogNotReading;
  };

  it("is not reading after 30 s at nothing under way, and reads again after 30 s of agreement", () => {
    // Seconds 0 to 29 span only 29 s, and the snapshot at 30 completes the time. Likewise
    // agreement from 31 is complete at 61, not at 60.
    expect(run(0, 29, 0.1)).toBeUndefined();
    expect(run(30, 30, 0.1)).toBe(true);
    expect(run(31, 60, 3.5)).toBe(true);
    expect(run(61, 61, 3.5)).toBeUndefined();
  });

  it.each([
    ["the core slept", [0, 20], [26, 50]],
    ["a reading between agreed with neither", [0, 20], [22, 50]],
  ] as const)("starts to count anew when %s", (why, first, second) => {
    // Had the count gone on from 0, it would be complete at 30, well before the second run ends at
    // 50. Counting anew from 26 completes it at 56, and from 22 at 52.
    run(first[0], first[1], 0.1);
    // One knot on the log against three over the ground is neither a dead log nor agreement, yet
    // it breaks the series.
    if (!why.startsWith("the core")) run(21, 21, 1);
    expect(run(second[0], second[1], 0.1)).toBeUndefined();
    expect(run(second[1] + 1, second[0] + 30, 0.1)).toBe(true);
  });
});

describe("true wind computed from the GPS's motion", () => {
  it("is the apparent wind itself on a boat at rest", () => {
    for (let s = 0; s < 3; s++) {
      const { trueWindDirection } = normalize(boat(s * 1000, { sogKt: 0, headingDeg: 0, wind: [10, 45] }), s * 1000);
      expect(trueWindDirection).toMatchObject({ source: "GPS", headingReference: "compass", gpsReference: "boat" });
      expect(trueWindDirection?.directionTrueDeg).toBeCloseTo(45, 6);
      expect(trueWindDirection?.speedKt).toBeCloseTo(10, 6);
    }
  });

  it("takes the boat's own way off, and replaces the instruments' wind", () => {
    // Going east at 10 kt into 10 kt from dead ahead leaves no true wind. The 7 kt angle from the
    // instruments must not survive beside it.
    const snapshot = {
      ...boat(0, { sogKt: 10, cog: 90, headingDeg: 90, wind: [10, 0] }),
      trueWindAngle: { ...at(0, "MWV"), ...knots(7), angleDeg: 30 },
    };
    const { trueWindDirection, trueWindAngle } = normalize(snapshot, 0);
    expect(trueWindDirection?.speedKt).toBeCloseTo(0, 6);
    expect(trueWindAngle).toBeUndefined();
  });

  it("lets the course stand in for a compass", () => {
    const wind = normalize(boat(0, { sogKt: 5, cog: 90, wind: [15, 0] }), 0).trueWindDirection;
    expect(wind).toMatchObject({ headingReference: "cog" });
    expect(wind?.directionTrueDeg).toBeCloseTo(90, 6);
    // Of the 15 kt from ahead, 5 are the boat's own way.
    expect(wind?.speedKt).toBeCloseTo(10, 6);
  });

  it("falls back to this device's GPS", () => {
    // With neither position nor motion from the instruments, the device's fix is the only source
    // of motion, and its speed of 0 needs no course.
    const { position: _, ...rest } = boat(0, { headingDeg: 0, wind: [10, 0] });
    const own = { lat: 50, lon: -1, time: T0, accuracy: 5, speed: 0, heading: null };
    expect(normalize(rest, 0, "gps", own).trueWindDirection).toMatchObject({ gpsReference: "device" });
  });

  // Complete input for a computed wind, so that a row fails only by what it changes.
  const full = { sogKt: 5, cog: 0, headingDeg: 0, wind: [10, 40] } as const;
  it.each<[why: string, snapshot: InstrumentSnapshot]>([
    ["needs apparent wind", boat(0, { sogKt: 5, cog: 0 })],
    ["needs apparent wind", { ...boat(0, full), apparentWind: { ...at(-5000, "MWV"), ...knots(9), angleDeg: 1 } }],
    ["needs apparent angle", boat(0, { ...full, wind: [10] })],
    ["needs GPS motion", boat(0, { headingDeg: 0, wind: [10, 40] })],
    ["wind / GPS times differ", { ...boat(0, full), apparentWind: { ...at(-400, "MWV"), ...knots(9), angleDeg: 1 } }],
    ["wind / heading times differ", { ...boat(0, full), heading: { ...at(-1500, "HDT"), trueDeg: 0 } }],
    ["needs heading or course", boat(0, { sogKt: 0, wind: [10, 40] })],
    ["needs GPS course", boat(0, { sogKt: 5, headingDeg: 0, wind: [10, 40] })],
  ])("says that it %s", (why, snapshot) => {
    const { trueWindDirection, trueWindWhy } = normalize(snapshot, 0);
    expect(trueWindDirection).toBeUndefined();
    expect(trueWindWhy).toBe(why);
  });

  it("stands for 30 s without new wind, then says why there is none", () => {
    const last = boat(0, full);
    const computed = normalize(last, 0).trueWindDirection;
    expect(normalize(last, 1000).trueWindDirection).toEqual(computed);
    // The same computed wind is still given one millisecond before the limit. At exactly 30 s it
    // goes, and the reason names both the wait and what is lacking now.
    expect(normalize(boat(29_999, { sogKt: 5, cog: 0 }), 29_999).trueWindDirection).toEqual(computed);
    const after = normalize(boat(30_000, { sogKt: 5, cog: 0 }), 30_000);
    expect(after.trueWindDirection).toBeUndefined();
    expect(after.trueWindWhy).toBe("no paired wind for 30 s · needs apparent wind");
  });

  it("goes on at once when the clock is set back", () => {
    normalize(boat(0, full), 0);
    const earlier = -3_600_000;
    // The wall clock falls back an hour while the other count moves on by a second. The new wind
    // must carry the earlier time, not wait for the old one to be passed.
    const next = normalizer.normalize(boat(earlier, full), T0 + earlier, 1000, null, "gps");
    expect(next.trueWindDirection?.time).toBe(T0 + earlier);
  });
});

describe("the apparent wind shown", () => {
  // The time of asking and the time of observation are separate, so that an old reading can be
  // offered again.
  const shown = (time: number, kt: number, deg: number, observed = time, talker = "WI") =>
    normalize({ apparentWind: { ...at(observed, "MWV", talker), ...knots(kt), angleDeg: deg } }, time, "instruments")
      .apparentWind;

  it("takes each observation once, however often it is asked for", () => {
    shown(0, 10, 350);
    const once = shown(1000, 10, 30);
    // A third of the way, past the bow: 1 − e^(−1/3) of the vector.
    expect(once?.angleDeg).toBeGreaterThan(0);
    expect(once?.angleDeg).toBeLessThan(10);
    // From 350 to 30 degrees, a share of about 0.28 brings the angle to about 1. The blended
    // vector would be only some 9.5 kt long, so the speed cannot be taken from its length.
    expect(once?.speedKt).toBeCloseTo(10, 6);
    expect(shown(1500, 10, 30, 1000)?.angleDeg).toBe(once?.angleDeg);
    // An observation older than the last one taken must not move the angle either.
    expect(shown(1600, 10, 30, 500)?.angleDeg).toBe(once?.angleDeg);
  });

  it("starts afresh with another instrument, and after the clock was set back", () => {
    shown(0, 10, 0);
    // Blending with the earlier 0 degrees would give an angle short of 90, so the full value shows
    // that nothing was carried over.
    expect(shown(100, 5, 90, 100, "II")?.angleDeg).toBeCloseTo(90, 6);
    expect(shown(200, 20, 180, -3_600_000, "II")?.angleDeg).toBeCloseTo(180, 6);
  });
});
