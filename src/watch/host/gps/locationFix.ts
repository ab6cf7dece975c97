// A phone's location as an input of the watch core.
import { isRecord } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";

export const FIX_CLOCK_UNCERTAINTY_MS = 100;

/** The phone's names of the measured values, and the core's. */
const MEASURED = { acc: "acc", sog: "sog", cog: "cog", sAcc: "sAcc", satellites: "sats", meanCn0: "cn0" } as const;

export interface LocationFix extends Readonly<Partial<Record<(typeof MEASURED)[keyof typeof MEASURED], number>>> {
  readonly kind: "fix";
  readonly lat: unknown;
  readonly lon: unknown;
  /** The wall time at which the position was taken. */
  readonly fixTime: number;
  readonly gpsTime: unknown;
  readonly clockUncertaintyMs: number;
  readonly source: "gps";
}

/** Nothing for a location that does not say when it was taken. */
export function locationFix(location: unknown): LocationFix | undefined {
  if (!isRecord(location)) return undefined;
  const { lat, lon, takenNs, ageNs, wallMs, gpsTime } = location;
  if (!isFiniteNumber(takenNs) || takenNs <= 0 || !isFiniteNumber(ageNs) || ageNs < 0) return undefined;
  if (!isFiniteNumber(wallMs)) return undefined;
  const measured = Object.entries(MEASURED).flatMap(([theirs, ours]) => {
    const value = location[theirs];
    return isFiniteNumber(value) ? [[ours, value]] : [];
  });
  return {
    ...{ kind: "fix", lat, lon, fixTime: wallMs - Math.floor(ageNs / 1e6), gpsTime },
    clockUncertaintyMs: FIX_CLOCK_UNCERTAINTY_MS,
    ...Object.fromEntries(measured),
    source: "gps",
  };
}
