// The way of a boat's bow, from what her GPS and her compass said.

import { wrap360 } from "../geo.ts";
import { magneticDeclination } from "../position/magnetic/wmm.ts";
import type { ObservationFrame } from "../track/observationSeries.ts";
import {
  type AntennaHull,
  gpsAntennaFromBowM,
  gpsAntennaPositionSet,
  judgedBoatGps,
} from "../watch/anchor/hullStations.ts";
import { FIX_GAP_MS, type TimedFix } from "./anchorLanding.ts";

/** Headings are recorded when they change, and else once a minute. */
const HEADING_HOLDS_MS = 75_000;

/** For so long nobody knows where the bow was. */
export interface BowGap {
  readonly ms: number;
  /** The compass was heard meanwhile: the GPS was not. */
  readonly heading: boolean;
}

export interface BowTrack {
  readonly fixes: readonly TimedFix[];
  /** How far aft of the bow they are: not at all, unless nobody said where the antenna stands. */
  readonly fromBowM: number;
  /** The longest stretch without any between two times; null where none is too long to be bridged. */
  gap(from: number, to: number): BowGap | null;
}

type Heading = Pick<ObservationFrame, "t" | "headingDeg" | "headingTrue">;

/** Both in time order. */
export function bowTrack(boat: readonly TimedFix[], headings: readonly Heading[], hull: AntennaHull): BowTrack {
  const known = headings.filter(({ headingDeg }) => headingDeg !== undefined);
  let next = 0;
  const fixes: TimedFix[] = [];
  for (const fix of boat) {
    while (next < known.length && (known[next]?.t ?? 0) <= fix.t) next += 1;
    // The first one may come a little after the fix.
    const heading = known[next - 1] ?? known[next];
    const isNow = heading !== undefined && Math.abs(fix.t - heading.t) <= HEADING_HOLDS_MS;
    const { lat, lon, withinM } = judgedBoatGps(fix, isNow ? trueDeg(heading, fix) : null, hull, null);
    if (withinM === undefined) fixes.push({ ...fix, lat, lon });
  }
  const gap = (from: number, to: number): BowGap | null => {
    const times = [from, ...fixes.map(({ t }) => t).filter((t) => t > from && t < to), to];
    let longest = { from, ms: 0 };
    for (const [i, t] of times.entries()) {
      const before = times[i - 1] ?? t;
      if (t - before > longest.ms) longest = { from: before, ms: t - before };
    }
    if (longest.ms <= FIX_GAP_MS) return null;
    const end = longest.from + longest.ms;
    return { ms: longest.ms, heading: !boat.some(({ t }) => t > longest.from && t < end) };
  };
  return { fixes, fromBowM: gpsAntennaPositionSet(hull) ? 0 : gpsAntennaFromBowM(hull), gap };
}

function trueDeg({ t, headingDeg = 0, headingTrue }: Heading, { lat, lon }: TimedFix): number | null {
  if (headingTrue) return headingDeg;
  const declination = magneticDeclination(lat, lon, new Date(t));
  return declination.ok ? wrap360(headingDeg + declination.deg) : null;
}
