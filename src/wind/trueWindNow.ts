// The true wind to show now, or why there is none.
import { wrap360 } from "../geo.ts";
import { t } from "../i18n/index.ts";
import { trueHeading } from "../nmea/heading.ts";
import type { HeadingReading, InstrumentSnapshot, WindAngleReading } from "../nmea/reading.ts";
import { isFiniteNumber } from "../numbers.ts";
import { magneticDeclination } from "../position/magnetic/wmm.ts";
import {
  FRESHNESS_MS,
  OBSERVATION_PAIR_MS,
  observationFresh,
  observationSeparation,
  observedMs,
  trueWindFreshnessMs,
} from "../time/freshness.ts";

export interface TrueWind {
  /** Where it blows from, degrees true; absent while only the angle to the bow is known. */
  readonly fromDeg?: number;
  readonly angleDeg?: number;
  readonly speedKt: number;
  readonly time: number;
  readonly observedAt?: number;
  /** The sentence of a wind direction; "TWA" where it comes from an angle. */
  readonly source: string;
  /** The reading's own sentence. */
  readonly sentence: string;
  readonly talker: string;
}

export interface WindBearings {
  /** East positive. */
  readonly declinationDeg: number | null;
  /** The boat's true heading when the wind angle was observed. */
  readonly twaHeadingDeg: number | null;
}

export function trueWindNow(
  { trueWindDirection, trueWindAngle }: InstrumentSnapshot,
  now: number,
  angleFreshMs: number,
  { declinationDeg, twaHeadingDeg }: WindBearings,
): TrueWind | null {
  if (trueWindDirection && observationFresh(trueWindDirection, now, trueWindFreshnessMs(trueWindDirection))) {
    const { directionTrueDeg, directionMagneticDeg, source } = trueWindDirection;
    const fromMagnetic =
      directionMagneticDeg === undefined || declinationDeg === null
        ? undefined
        : wrap360(directionMagneticDeg + declinationDeg);
    const fromDeg = directionTrueDeg ?? fromMagnetic;
    if (fromDeg !== undefined) return { fromDeg, ...commonOf(trueWindDirection), source };
  }
  if (!trueWindAngle || !observationFresh(trueWindAngle, now, angleFreshMs)) return null;
  const { angleDeg } = trueWindAngle;
  const common = { ...commonOf(trueWindAngle), source: "TWA" };
  if (angleDeg === undefined) return common;
  return twaHeadingDeg === null ? { angleDeg, ...common } : { fromDeg: wrap360(twaHeadingDeg + angleDeg), ...common };
}

function commonOf({ speedKt, time, observedAt, source, talker }: Omit<WindAngleReading, "angleDeg">) {
  return { speedKt, time, ...(observedAt !== undefined && { observedAt }), sentence: source, talker };
}

/** Finds the heading that belongs to a wind angle, once for each angle. */
export class TrueWindHeadingPairing {
  private twa: WindAngleReading | null = null;
  private deg: number | null = null;

  /** `headingAt`: the true heading at a wall time. */
  heading(
    twa: WindAngleReading,
    headingAt: (timeMs: number) => number | null,
    reading: HeadingReading | undefined,
  ): number | null {
    if (this.deg !== null && this.twa && isSameAngle(this.twa, twa)) return this.deg;
    this.twa = twa;
    const isPaired = reading !== undefined && observationSeparation(twa, reading) <= OBSERVATION_PAIR_MS;
    this.deg = isPaired ? headingAt(twa.time) : null;
    return this.deg;
  }
}

const isSameAngle = (a: WindAngleReading, b: WindAngleReading): boolean =>
  observedMs(a) === observedMs(b) &&
  a.deviceId === b.deviceId &&
  a.talker === b.talker &&
  a.source === b.source &&
  a.angleDeg === b.angleDeg &&
  a.speedKt === b.speedKt;

/** The same out of readings alone. The pairing is the caller's own. */
export function trueWindOf(
  instruments: InstrumentSnapshot,
  now: number,
  pairing: TrueWindHeadingPairing,
): TrueWind | null {
  const { trueWindAngle, heading, position } = instruments;
  const declination = position && magneticDeclination(position.lat, position.lon, new Date(now));
  const headingAt = (time: number) => (heading ? trueHeading(heading, position, new Date(time)) : null);
  return trueWindNow(instruments, now, FRESHNESS_MS.trueWindAngle, {
    declinationDeg: declination?.ok ? declination.deg : null,
    twaHeadingDeg: trueWindAngle ? pairing.heading(trueWindAngle, headingAt, heading) : null,
  });
}

/** What an empty wind row says; empty when both rows have all that they show. */
export function windWaitingText(
  { apparentWind, trueWindWhy }: InstrumentSnapshot,
  now: number,
  trueWind: TrueWind | null,
): string {
  const isApparentFresh = observationFresh(apparentWind, now, FRESHNESS_MS.apparentWind);
  if (!isApparentFresh) {
    return trueWind ? t("instruments.windWaitingApparent") : (trueWindWhy ?? t("instruments.windWaiting"));
  }
  if (!isFiniteNumber(apparentWind?.angleDeg)) return t("instruments.windNeedsApparentAngle");
  if (!trueWind) return trueWindWhy ?? t("instruments.windWaitingTrue");
  const hasDirection = trueWind.fromDeg !== undefined || trueWind.angleDeg !== undefined;
  return hasDirection ? "" : t("instruments.windNeedsTrueAngle");
}
