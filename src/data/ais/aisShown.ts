// Which targets of a picture are shown at a given moment, how old they are, and in which order.
import { pageObservationClock } from "../../time/observationClock.ts";
import {
  AIS_GONE_S,
  AIS_IDENTITY_MAX_AGE_MS,
  AIS_MAX_TARGETS,
  type AisOwnIdentity,
  type AisSnapshot,
  type AisTarget,
} from "./aisTarget.ts";

export interface ShownAisTarget {
  readonly target: AisTarget;
  readonly ageS: number;
}

/** Only the picture's time, as far as ages need it. */
export type AisPictureTime = Pick<AisSnapshot, "clock" | "now" | "receivedAt">;

/** The greatest age that the clock's and the report's errors allow; infinite when the target cannot be aged. */
export function aisAgeS(picture: AisPictureTime, target: AisTarget, nowMs: number): number {
  const { observedAt, uncertaintyMs } = target;
  if (picture.clock || observedAt === undefined) return ageS(picture, target.t, uncertaintyMs, nowMs);
  const ageMs = pageObservationClock.age(
    { time: observedAt, observedAt, uncertaintyMs: uncertaintyMs ?? 0 },
    pageObservationClock.monotonicAt(nowMs),
  );
  return ageMs === undefined ? Number.POSITIVE_INFINITY : ageMs / 1000;
}

function ageS({ clock, now, receivedAt }: AisPictureTime, t: number, uncertaintyMs = 0, nowMs: number): number {
  const atS = clock ? (clock.gpsTime + nowMs - clock.at) / 1000 : now + Math.max(0, nowMs - receivedAt) / 1000;
  const latestS = atS + ((clock?.uncertaintyMs ?? 0) + uncertaintyMs) / 1000;
  return Number.isFinite(latestS) && t <= latestS ? latestS - t : Number.POSITIVE_INFINITY;
}

/** Whether an identity of the own boat still counts in that picture. */
export function isOwnCurrent(picture: AisPictureTime, { time, uncertaintyMs }: AisOwnIdentity, nowMs: number): boolean {
  return ageS(picture, time / 1000, uncertaintyMs, nowMs) * 1000 < AIS_IDENTITY_MAX_AGE_MS;
}

export function aisOwnMmsis(snapshot: AisSnapshot, nowMs: number): Set<number> {
  return new Set(snapshot.own.filter((own) => isOwnCurrent(snapshot, own, nowMs)).map(({ mmsi }) => mmsi));
}

/** The other vessels heard of lately: the youngest first, then those with an accurate position. */
export function aisShown(snapshot: AisSnapshot, nowMs: number): ShownAisTarget[] {
  const own = aisOwnMmsis(snapshot, nowMs);
  const shown: ShownAisTarget[] = [];
  for (const target of snapshot.targets) {
    const age = aisAgeS(snapshot, target, nowMs);
    if (age < AIS_GONE_S && !own.has(target.mmsi)) shown.push({ target, ageS: age });
  }
  return shown.sort(byAge).slice(0, AIS_MAX_TARGETS);
}

function byAge(a: ShownAisTarget, b: ShownAisTarget): number {
  return a.ageS - b.ageS || accurateFirst(a.target, b.target) || a.target.mmsi - b.target.mmsi;
}

export function accurateFirst(a: Pick<AisTarget, "accurate">, b: Pick<AisTarget, "accurate">): number {
  return Number(b.accurate === true) - Number(a.accurate === true);
}

/** Whether the first is the one to give up: older, or as old and less accurate. */
export function staler(a: Pick<AisTarget, "t" | "accurate">, b: Pick<AisTarget, "t" | "accurate">): boolean {
  return a.t < b.t || (a.t === b.t && accurateFirst(a, b) > 0);
}
