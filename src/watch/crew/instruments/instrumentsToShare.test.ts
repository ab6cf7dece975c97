/*
 * Checks which of the device's own readings are shared with the crew and when a sent one goes
 * again. The sharing tests build a snapshot stamped by the wall clock and pass it through
 * `shared`, which reads the common `clock` at the time of the call. A test can therefore swap in a
 * clock without GPS time, and `beforeEach` puts a disciplined one back. The sending tests need no
 * clock: they hand stamped readings straight to `InstrumentsSent`.
 */
import { beforeEach, describe, expect, test } from "vitest";
import type { InstrumentSnapshot } from "../../../nmea/reading.ts";
import { ObservationClock } from "../../../time/observationClock.ts";
import { InstrumentsSent, instrumentsToShare } from "./instrumentsToShare.ts";

/** This device's wall clock is an hour ahead of GPS time. */
const HOUR_MS = 3600_000;
const now = { t: 1_750_000_000_000, m: 5000 };
const gpsTime = now.t - HOUR_MS;
let clock: ObservationClock;

beforeEach(() => {
  clock = new ObservationClock();
  clock.discipline(gpsTime, now.m, 20);
});

const said = (source: string, ageMs: number) => ({ source, talker: "GP", time: now.t - ageMs });
const depth = { ...said("DPT", 400), depthBelowTransducerM: 5 };
const position = { ...said("GGA", 400), lat: 54, lon: 10 };
const shared = (snapshot: InstrumentSnapshot) => instrumentsToShare(snapshot, now, clock);

test("readings go with their GPS time alone, and without one only those that bring their own", () => {
  const observed = { observedAt: gpsTime - 400, uncertaintyMs: 20 };
  // The wall clock's `time` must not go out, as it is an hour off here; `observedAt` takes its
  // place.
  const { time: _, ...rest } = depth;
  expect(shared({ depth })).toEqual({ depth: { ...rest, ...observed } });
  clock = new ObservationClock();
  expect(shared({ depth })).toBeNull();
  // A reading with its own `observedAt` keeps that stamp, so the undisciplined clock does not
  // matter.
  expect(shared({ depth: { ...depth, ...observed } })).toEqual({ depth: { ...rest, ...observed } });
});

// HDOP counts only from the talker that gave the position, here GP, and at 5000 ms it is too old.
test.each<[string, InstrumentSnapshot, object]>([
  ["its own receiver's", { hdop: { hdop: 1.2, talker: "GP", time: now.t } }, { hdop: 1.2 }],
  ["another receiver's", { hdop: { hdop: 1.2, talker: "GL", time: now.t } }, {}],
  ["an old one", { hdop: { hdop: 1.2, talker: "GP", time: now.t - 5000 } }, {}],
  ["its error", { gpsError: { ...said("GBS", 0), horizontalErrorM: 4 } }, { errorM: 4 }],
  ["an old error", { gpsError: { ...said("GBS", 5000), horizontalErrorM: 4 } }, {}],
])("a position tells how good it is by %s quality", (_, quality, expected) => {
  const { hdop, errorM } = shared({ position, ...quality })?.position ?? {};
  expect({ ...(hdop !== undefined && { hdop }), ...(errorM !== undefined && { errorM }) }).toEqual(expected);
});

test("old readings are not shared, and young ones are however uncertain this device's clock is", () => {
  expect(shared({ depth: { ...depth, time: now.t - 5000 } })).toBeNull();
  clock = new ObservationClock();
  clock.discipline(gpsTime, now.m, 4000);
  // The uncertainty of 4000 ms neither holds the reading back nor is changed on the way.
  const observed = { observedAt: gpsTime - 4900, uncertaintyMs: 4000 };
  expect(shared({ depth: { ...depth, ...observed } })).toMatchObject({ depth: observed });
});

describe("the same members get", () => {
  const reading = (observedAt: number) => ({ depth: { ...depth, observedAt, uncertaintyMs: 20 } });
  const heel = (observedAt: number) => ({ ...said("XDR", 0), heelDeg: 3, observedAt, uncertaintyMs: 20 });

  test("a new reading at once, and the same again after a second", () => {
    const sent = new InstrumentsSent();
    // `m % 2` makes 999 carry a stamp 1 ms off, which is within the 20 ms that still count as the
    // same reading. Refused calls do not restart the second, so 1000 is due.
    const goes = [0, 250, 500, 999, 1000].map((m) => sent.take(reading(m % 2), [], m) !== null);
    expect(goes).toEqual([true, false, false, false, true]);
    // Only 1 ms after the last sending, but the stamp moved by 100 ms, so it is new.
    expect(sent.take(reading(100), [], 1001)).not.toBeNull();
  });

  test("each moment of the boat's motion once", () => {
    const sent = new InstrumentsSent();
    expect(sent.take({}, [heel(1), heel(2)], 0)?.attitudeHistory).toHaveLength(2);
    // The newest moment sent was 2, so only 3 is later. Unlike readings, history is not repeated.
    expect(sent.take({}, [heel(1), heel(2), heel(3)], 0)?.attitudeHistory).toEqual([heel(3)]);
    expect(sent.take({}, [heel(3)], 0)).toBeNull();
  });
});
