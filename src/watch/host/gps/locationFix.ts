// A position as the phone's system reports it, as the core's own input.
import type { JsonRecord } from "../../../json.ts";
import { isFiniteNumber, isPositiveNumber } from "../../../numbers.ts";
import type { CoreInput } from "../../input.ts";

const FIX_CLOCK_UNCERTAINTY_MS = 100;
const NS_PER_MS = 1_000_000;

/** The core's name of each measure, and the system's. */
const MEASURES = [
  ["acc", "acc"],
  ["sog", "sog"],
  ["cog", "cog"],
  ["sAcc", "sAcc"],
  ["sats", "satellites"],
  ["cn0", "meanCn0"],
] as const;

/** Nothing when it cannot be told when the position was taken. */
export function locationFix(location: JsonRecord): CoreInput | undefined {
  const { lat, lon, takenNs, ageNs, wallMs, gpsTime } = location;
  if (!isPositiveNumber(takenNs) || !isFiniteNumber(ageNs) || ageNs < 0 || !isFiniteNumber(wallMs)) return undefined;
  const measures = MEASURES.flatMap(([name, field]) =>
    typeof location[field] === "number" ? [[name, location[field]] as const] : [],
  );
  return {
    kind: "fix",
    lat,
    lon,
    fixTime: wallMs - Math.floor(ageNs / NS_PER_MS),
    gpsTime,
    clockUncertaintyMs: FIX_CLOCK_UNCERTAINTY_MS,
    ...Object.fromEntries(measures),
    source: "gps",
  };
}
