// What of this device's own readings the crew can use, and when a reading that was sent goes again.
import { INSTRUMENT_KEYS } from "../../../crew/relayedReadings.ts";
import type { RelayedKey } from "../../../crew/relayGroups.ts";
import {
  type AttitudeReading,
  type Draft,
  type InstrumentReading,
  type InstrumentSnapshot,
  LOCAL_INSTRUMENTS,
} from "../../../nmea/reading.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { FRESHNESS_MS, freshMsOf, observationFresh, stampOf } from "../../../time/freshness.ts";
import type { ObservationClock } from "../../../time/observationClock.ts";
import type { StepClock } from "../../context.ts";
import type { InstrumentsBody, Shared, SharedReadings } from "../wire/crewItem.ts";

/** An unchanged reading goes again to the same members after this long: a frame may have been lost. */
const RESEND_MS = 1000;
/** A GPS time that is worked out anew from the receipt differs by a little each time; no instrument speaks so often. */
const SAME_READING_MS = 20;

/** Null: nothing is fresh, or no GPS time is known to tell the crew when it was observed. */
export function instrumentsToShare(
  snapshot: InstrumentSnapshot,
  now: StepClock,
  clock: ObservationClock,
): SharedReadings | null {
  const shared: Draft<SharedReadings> = {};
  for (const key of INSTRUMENT_KEYS) {
    const reading = snapshot[key];
    const isFresh = reading && isYounger(reading, freshMsOf(key, reading), now, clock);
    const stamped = isFresh ? onGpsTime(reading, now, clock) : null;
    if (stamped) Object.assign(shared, { [key]: stamped });
  }
  const { position } = shared;
  if (position) {
    const { hdop, gpsError } = snapshot;
    const isOwnHdop = hdop?.talker === position.talker && now.t - hdop.time < FRESHNESS_MS.position;
    shared.position = {
      ...position,
      ...(isOwnHdop && { hdop: hdop.hdop }),
      ...(gpsError && isYounger(gpsError, FRESHNESS_MS.position, now, clock) && { errorM: gpsError.horizontalErrorM }),
    };
  }
  return Object.keys(shared).length > 0 ? shared : null;
}

/** This device's own readings are stamped by its own clock: however uncertain that is, their age is exact. */
export const isYounger = (
  reading: InstrumentReading,
  ms: number,
  { t, m }: StepClock,
  clock: ObservationClock,
): boolean => observationFresh({ ...stampOf(reading), deviceId: LOCAL_INSTRUMENTS }, t, ms, clock.now(m));

/** Null while nobody can tell when it was observed. */
export function onGpsTime<Reading extends InstrumentReading>(
  reading: Reading,
  { t, m }: StepClock,
  clock: ObservationClock,
): Shared<Reading> | null {
  const { time, ...values } = reading;
  const { observedAt, uncertaintyMs } = reading.observedAt === undefined ? clock.stamp({ time, wall: t, m }) : reading;
  if (!isFiniteNumber(observedAt) || !isFiniteNumber(uncertaintyMs)) return null;
  return { ...values, observedAt, uncertaintyMs };
}

/** What the members of one route were sent. */
export class InstrumentsSent {
  private readonly sent = new Map<string, { readonly observedAt: number; readonly m: number }>();
  private historyAt = Number.NEGATIVE_INFINITY;

  /** What of it is new to them, or is due again; null: nothing. */
  take(readings: SharedReadings, history: readonly Shared<AttitudeReading>[], m: number): InstrumentsBody | null {
    const due = (Object.entries(readings) as [RelayedKey, Shared<InstrumentReading>][]).filter(([key, reading]) => {
      const last = this.sent.get(key);
      return !last || m - last.m >= RESEND_MS || Math.abs(reading.observedAt - last.observedAt) > SAME_READING_MS;
    });
    for (const [key, { observedAt }] of due) this.sent.set(key, { observedAt, m });
    const attitudeHistory = history.filter(({ observedAt }) => observedAt > this.historyAt);
    this.historyAt = Math.max(this.historyAt, ...attitudeHistory.map(({ observedAt }) => observedAt));
    if (due.length === 0 && attitudeHistory.length === 0) return null;
    return { readings: Object.fromEntries(due), attitudeHistory };
  }
}
