// Judges one part of a charted hazard against a fix and the boat's motion: is it in her way?
import type { ChartedHazard } from "../data/features/chartedHazards.ts";
import { compassDeg } from "../geo.ts";
import { isFiniteNumber } from "../numbers.ts";
import { CourseBand, courseOf, inCorridor, nearestInBand, signedRelativeDeg } from "./courseBand.ts";
import {
  hazardNoticeClearanceM,
  hazardNoticeRadiusM,
  hazardNoticeReachM,
  hazardWayHalfWidthM,
} from "./hazardClearance.ts";
import type { HazardBoat } from "./hazardRelevance.ts";
import { fromFix, type HazardFix, hazardExtent, leastDistanceM } from "./hazardShape.ts";

export interface HazardMotion {
  readonly speedMps: number | null;
  /** Course over ground. */
  readonly headingDeg: number | null;
  /** The anchor watch has the boat inside its ring. */
  readonly anchored: boolean;
  /** A course over ground is shown. */
  readonly underway?: boolean;
  /** True where absent. */
  readonly makingWay?: boolean;
  /** How much the course wanders. */
  readonly courseSpreadDeg?: number;
  readonly courseSteadyDeg?: number;
}

/** By the boat, or ahead of her in the band of her course. */
export type HazardMode = "inside" | "projected";

/** What a notice of a hazard let go tells. */
export interface HazardNoticeBasics {
  readonly hazard: ChartedHazard;
  readonly mode: HazardMode;
  /** To the hazard's nearest point; 0 in one of its areas. */
  readonly distanceM: number;
  readonly bearingDeg: number;
  /** Off the course over ground, in (-180, 180], positive to starboard; null without a course. */
  readonly relativeDeg: number | null;
  /** Along the course to the point told; 0 for "inside". */
  readonly aheadM: number;
  readonly radiusM: number;
}

export interface HazardNotice extends HazardNoticeBasics {
  readonly inside: boolean;
  /** The course line meets the hazard within the reach. */
  readonly crossing: boolean;
  /** The same, or the steady course runs into it further ahead. */
  readonly headsInto: boolean;
  /** The fix lies in one of the hazard's areas. */
  readonly inArea: boolean;
}

/** A margin for what was told: it stays in the way a little longer than it takes to come into it. */
const HAZARD_NOTICE_REARM_M = 20;
/** A reach with no practical end. */
const ANY_DISTANCE_M = 1_000_000;
const ON_COURSE_LINE_M = 1e-6;
/** How many reaches ahead the steady course is followed. */
const CORRIDOR_REACHES = 4;

export function evaluateHazardNotice(
  hazard: ChartedHazard,
  fix: HazardFix,
  boat: HazardBoat,
  motion: HazardMotion,
  reachOverrideM?: number,
): HazardNotice | null {
  const radiusM = hazardNoticeRadiusM(hazard, boat, fix.accuracy);
  const course = courseOf(motion);
  const way = motion.makingWay === false ? null : course;
  const clearanceM = hazardNoticeClearanceM(hazard, radiusM);
  const reachM = way ? (reachOverrideM ?? hazardNoticeReachM(way.speedMps, boat.groundAlarmSec, clearanceM)) : 0;
  const withinM = way ? reachM + hazardWayHalfWidthM(hazard, radiusM, way.speedMps, way.spreadDeg, reachM) : radiusM;
  if (leastDistanceM(hazardExtent(hazard), fix) > withinM) return null;

  const { shape, inArea, nearest, distanceM, bearingDeg } = fromFix(fix, hazard);
  const relative = (bearing: number) => (course ? signedRelativeDeg(bearing, motion.headingDeg ?? 0) : null);
  const isBehind = course !== null && nearest[0] * course.ux + nearest[1] * course.uy < 0;
  if (distanceM <= radiusM && !isBehind) {
    return {
      hazard,
      mode: "inside",
      distanceM,
      bearingDeg,
      relativeDeg: relative(bearingDeg),
      aheadM: 0,
      radiusM,
      inside: true,
      crossing: false,
      headsInto: false,
      inArea,
    };
  }
  const found = way && nearestInBand(shape, way, new CourseBand(hazard, radiusM, way, [0, reachM]));
  if (!found) return null;
  const crossing = found.asideM <= ON_COURSE_LINE_M;
  const steadyDeg = motion.courseSteadyDeg ?? motion.headingDeg ?? 0;
  const toldDeg = compassDeg(found.x, found.y);
  return {
    hazard,
    mode: "projected",
    distanceM,
    bearingDeg: toldDeg,
    relativeDeg: relative(toldDeg),
    aheadM: found.alongM,
    radiusM,
    inside: false,
    crossing,
    headsInto: crossing || inCorridor(shape, steadyDeg, CORRIDOR_REACHES * reachM, radiusM),
    inArea,
  };
}

/** A told hazard as the banner reads it: anywhere ahead, but not at anchor. */
export function hazardNoticeNow(
  hazard: ChartedHazard,
  fix: HazardFix,
  boat: HazardBoat,
  motion: HazardMotion,
): HazardNotice | null {
  if (motion.anchored) return null;
  return (
    evaluateHazardNotice(hazard, fix, boat, motion) ?? evaluateHazardNotice(hazard, fix, boat, motion, ANY_DISTANCE_M)
  );
}

/** Whether a hazard that was latched with that radius is still in the boat's way. */
export function inWay(hazard: ChartedHazard, radiusM: number, fix: HazardFix, motion: HazardMotion): boolean {
  const { shape, distanceM } = fromFix(fix, hazard);
  if (distanceM <= radiusM + HAZARD_NOTICE_REARM_M) return true;
  const course = courseOf(motion);
  if (!course) return false;
  const range = [-HAZARD_NOTICE_REARM_M, ANY_DISTANCE_M] as const;
  return nearestInBand(shape, course, new CourseBand(hazard, radiusM, course, range, HAZARD_NOTICE_REARM_M)) !== null;
}

/** The notice of a hazard let go. */
export function noticeFor(
  hazard: ChartedHazard,
  latch: { readonly mode: HazardMode | "anchored"; readonly radiusM: number },
  distanceM: number,
  bearingDeg: number,
  courseDeg: number | null,
): HazardNoticeBasics {
  return {
    hazard,
    mode: latch.mode === "projected" ? "projected" : "inside",
    distanceM,
    bearingDeg,
    relativeDeg: isFiniteNumber(courseDeg) ? signedRelativeDeg(bearingDeg, courseDeg) : null,
    aheadM: 0,
    radiusM: latch.radiusM,
  };
}
