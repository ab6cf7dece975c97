// The boat's speed and course as they are shown, and where they come from.
import type { CourseFilter } from "../../../src/position/courseFilter.ts";
import { FRESHNESS_MS, observationFresh } from "../../../src/time/freshness.ts";
import { units } from "../../../src/units.ts";
import type { PositionRef } from "../../model/position/fixCandidates.ts";

export interface SpeedLog {
  readonly sogMps: number | null;
  readonly cogDeg: number | null;
  readonly source: string;
  /** Seconds over which both are averaged. */
  readonly averageS: number | null;
}

/** Slower, a source's own course swings at random. */
const COURSE_MPS = 0.25;

/** `reference`: the position taken for the boat's; `averageS`: as the user chose. */
export function speedLogOf(
  filter: CourseFilter,
  reference: PositionRef | null,
  now: number,
  averageS: number | null = units().avg === "live" ? null : Number(units().avg),
): SpeedLog {
  const source = reference?.label ?? "";
  const motion = filter.motion(false, now);
  // A source may tell its motion before the filter knows any, and a silent one tells none.
  if (!motion) {
    if (!observationFresh(reference, now, FRESHNESS_MS.position)) {
      return { sogMps: null, cogDeg: null, source: "", averageS: null };
    }
    const sogMps = reference?.speed ?? null;
    const cogDeg = sogMps !== null && sogMps > COURSE_MPS ? (reference?.heading ?? null) : null;
    return { sogMps, cogDeg, source, averageS: null };
  }
  const live = filter.course();
  if (averageS !== null) {
    const mean = filter.averaged(averageS, now);
    return { sogMps: mean?.sog ?? null, cogDeg: mean?.cog ?? null, source, averageS };
  }
  if ("speed" in motion) return { sogMps: motion.speed, cogDeg: null, source, averageS };
  return { sogMps: live.sog, cogDeg: live.cog, source, averageS };
}
