// Whether the boat makes way or lies still, and how much her course wanders.
import { circularMeanDeg, type LatLon, localOffsetM } from "../../geo.ts";
import { signedRelativeDeg } from "../../hazards/courseBand.ts";
import { isFiniteNumber, median } from "../../numbers.ts";

/** So far from where the course came on, the boat makes way. */
const HAZARD_NOTICE_WAY_M = 30;
/** So long without a course, she lies still. */
const HAZARD_NOTICE_STILL_MS = 20_000;
/** After so long in one place she leaves it like an anchorage. */
const HAZARD_NOTICE_BERTH_MS = 600_000;
const HAZARD_NOTICE_COURSE_WINDOW_MS = 30_000;

export interface CourseEntry {
  readonly t: number;
  readonly deg: number;
}

/** The median of the changes is that of a normal distribution at this many of its deviations. */
const MEDIAN_SIGMAS = 0.6745;

/** Twice the noise of the course: the few large changes of a tack leave it alone. */
export function courseSpreadDeg(courses: readonly CourseEntry[]): number {
  if (courses.length < 3) return 0;
  const changes = courses.slice(1).map(({ deg }, i) => Math.abs(signedRelativeDeg(deg, courses[i]?.deg ?? deg)));
  return (2 * median(changes)) / (MEDIAN_SIGMAS * Math.SQRT2);
}

/** Where the boat steadily heads: the mean of the window, unless the course has clearly left it. Nothing without a course. */
export function courseNow(courses: readonly CourseEntry[], nowDeg: number | null): number | undefined {
  if (!isFiniteNumber(nowDeg) || courses.length === 0) return undefined;
  const meanDeg = circularMeanDeg(courses.map(({ deg }) => deg)) ?? nowDeg;
  return Math.abs(signedRelativeDeg(nowDeg, meanDeg)) > 2 * courseSpreadDeg(courses) ? nowDeg : meanDeg;
}

export interface Way {
  readonly makingWay: boolean;
  readonly lyingStill: boolean;
  /** When she set off from a place where she had long been; told once, when she makes way. */
  readonly leftAt: number | null;
}

export class BoatWay {
  /** The courses of the last half minute while making way. */
  private courses: CourseEntry[] = [];
  /** When and where the course came on. */
  private wayFrom: { readonly t: number; readonly fix: LatLon } | null = null;
  private stillSince: number | null = null;
  /** Since when she has made no way; she may swing there. */
  private berthSince: number | null = null;

  /** Takes a new fix. */
  judge(isUnderway: boolean, fix: LatLon, now: number): Way {
    // A time after now is from before the clock went back.
    if (isUnderway) {
      this.stillSince = null;
      if (this.wayFrom === null || this.wayFrom.t > now) this.wayFrom = { t: now, fix };
    } else {
      this.wayFrom = null;
      if (this.stillSince === null || this.stillSince > now) this.stillSince = now;
    }
    const makingWay = this.wayFrom !== null && metresBetween(this.wayFrom.fix, fix) >= HAZARD_NOTICE_WAY_M;
    const lyingStill = this.stillSince !== null && now - this.stillSince >= HAZARD_NOTICE_STILL_MS;
    return { makingWay, lyingStill, leftAt: this.leftAt(makingWay, now) };
  }

  private leftAt(makingWay: boolean, now: number): number | null {
    const since = this.berthSince;
    if (!makingWay) {
      if (since === null || since > now) this.berthSince = now;
      return null;
    }
    this.berthSince = null;
    const setOff = this.wayFrom?.t ?? now;
    return since !== null && setOff - since >= HAZARD_NOTICE_BERTH_MS ? setOff : null;
  }

  /** Takes the course of a boat that makes way, and tells how it wanders and where it steadily points. */
  follow(courseDeg: number | null, now: number): { courseSpreadDeg: number; courseSteadyDeg?: number } {
    this.courses = this.courses.filter(({ t }) => t <= now && now - t <= HAZARD_NOTICE_COURSE_WINDOW_MS);
    if (isFiniteNumber(courseDeg)) this.courses.push({ t: now, deg: courseDeg });
    const steady = courseNow(this.courses, courseDeg);
    return { courseSpreadDeg: courseSpreadDeg(this.courses), ...(steady !== undefined && { courseSteadyDeg: steady }) };
  }

  /** The boat no longer makes way. */
  forgetCourses(): void {
    this.courses = [];
  }
}

function metresBetween(from: LatLon, to: LatLon): number {
  const { east, north } = localOffsetM(from, to);
  return Math.hypot(east, north);
}
