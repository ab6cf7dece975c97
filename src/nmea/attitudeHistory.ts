// The boat's recent heel and trim, so that a GPS fix can be corrected by the attitude at its own time.
import { isFiniteNumber } from "../numbers.ts";
import { ATTITUDE_HISTORY_LIMIT, ATTITUDE_HISTORY_MS, observationSeparation, type Stamp } from "../time/freshness.ts";
import type { AttitudeReading, InstrumentSnapshot } from "./reading.ts";

type CompleteAttitude = AttitudeReading & { readonly heelDeg: number; readonly trimDeg: number };

export function completeMotionAttitude(attitude: AttitudeReading | undefined): attitude is CompleteAttitude {
  return isFiniteNumber(attitude?.heelDeg) && isFiniteNumber(attitude.trimDeg) && isFiniteNumber(attitude.time);
}

export function sameAttitude(a: AttitudeReading, b: AttitudeReading): boolean {
  return (
    a.time === b.time &&
    a.source === b.source &&
    a.talker === b.talker &&
    a.heelDeg === b.heelDeg &&
    a.trimDeg === b.trimDeg
  );
}

/** The history with the new attitude in it and the old ones gone, oldest first; nothing when it is empty. */
export function updateAttitudeHistory(
  history: readonly AttitudeReading[] | undefined,
  attitude: AttitudeReading | undefined,
  now: number,
): readonly AttitudeReading[] | undefined {
  if (!history && !attitude) return undefined;
  const kept = (history ?? []).filter(({ time }) => Math.abs(time - now) <= ATTITUDE_HISTORY_MS);
  if (completeMotionAttitude(attitude) && !kept.some((other) => sameAttitude(other, attitude))) kept.push(attitude);
  return kept.length > 0 ? kept.slice(-ATTITUDE_HISTORY_LIMIT) : undefined;
}

/** The complete attitude nearest to an observation made at that time, if one lies within `staleMs` of it. */
export function nearestNmeaAttitude(
  snapshot: InstrumentSnapshot,
  time: number,
  staleMs: number,
  observation: Partial<Stamp>,
): AttitudeReading | undefined {
  if (!Number.isFinite(time) || !(staleMs >= 0)) return undefined;
  const at = { ...observation, time };
  let nearest: AttitudeReading | undefined;
  let nearestMs = staleMs;
  for (const attitude of [...(snapshot._attitudeHistory ?? []), snapshot.attitude]) {
    if (!completeMotionAttitude(attitude)) continue;
    const apartMs = observationSeparation(attitude, at);
    if (apartMs > nearestMs || (apartMs === nearestMs && nearest && attitude.time <= nearest.time)) continue;
    nearest = attitude;
    nearestMs = apartMs;
  }
  return nearest;
}
