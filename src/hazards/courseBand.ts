// The band ahead of the boat, wider the further ahead, and what of a hazard lies in it.
import type { ChartedHazard } from "../data/features/chartedHazards.ts";
import { DEG, signedDeg } from "../geo.ts";
import { isFiniteNumber, isPositiveNumber } from "../numbers.ts";
import { segmentInBox } from "../rings.ts";
import { hazardWayHalfWidthM, wayKneeM } from "./hazardClearance.ts";
import type { HazardShape } from "./hazardShape.ts";

export interface HazardCourse {
  /** A unit vector, east and north. Along it lies "along", to starboard of it "aside". */
  readonly ux: number;
  readonly uy: number;
  readonly speedMps: number;
  readonly spreadDeg: number;
}

export function courseOf(motion: {
  readonly speedMps: number | null;
  readonly headingDeg: number | null;
  readonly courseSpreadDeg?: number;
}): HazardCourse | null {
  const { speedMps, headingDeg, courseSpreadDeg = 0 } = motion;
  if (!isPositiveNumber(speedMps) || !isFiniteNumber(headingDeg)) return null;
  const { ux, uy } = unitVector(headingDeg);
  return { ux, uy, speedMps, spreadDeg: courseSpreadDeg };
}

const unitVector = (deg: number) => ({ ux: Math.sin(deg * DEG), uy: Math.cos(deg * DEG) });

/** The bearing off the course, in (-180, 180], positive to starboard. */
export function signedRelativeDeg(bearingDeg: number, courseDeg: number): number {
  const relative = signedDeg(bearingDeg - courseDeg);
  return relative === -180 ? 180 : relative;
}

/** The width grows along a curve up to the knee, which pieces this long follow. */
const BAND_STEP_M = 2;
/** Points this much alike in their distance aside count as equally near the course. */
const ALIKE_M = 1e-6;

/** From one distance along the course to another. */
export class CourseBand {
  readonly fromM: number;
  readonly toM: number;
  readonly halfWidthM: (alongM: number) => number;
  private readonly kneeM: number;
  private cutPieces: Float64Array | undefined;

  constructor(
    hazard: ChartedHazard,
    radiusM: number,
    { speedMps, spreadDeg }: HazardCourse,
    [fromM, toM]: readonly [fromM: number, toM: number],
    extraM = 0,
  ) {
    this.fromM = fromM;
    this.toM = toM;
    this.kneeM = wayKneeM(speedMps);
    this.halfWidthM = (alongM) => hazardWayHalfWidthM(hazard, radiusM, speedMps, spreadDeg, alongM) + extraM;
  }

  /** Pairs of distance along and half-width there, from cut to cut: between two cuts the edges run straight. */
  get pieces(): Float64Array {
    this.cutPieces ??= Float64Array.from(this.cuts().flatMap((alongM) => [alongM, this.halfWidthM(alongM)]));
    return this.cutPieces;
  }

  private cuts(): number[] {
    const { fromM, toM, kneeM } = this;
    const cuts = [fromM];
    if (fromM < 0 && toM > 0) cuts.push(0);
    const curveTo = Math.min(kneeM, toM);
    for (let alongM = Math.max(0, fromM) + BAND_STEP_M; alongM < curveTo; alongM += BAND_STEP_M) cuts.push(alongM);
    if (fromM < kneeM && kneeM < toM && kneeM > 0) cuts.push(kneeM);
    cuts.push(toM);
    return cuts;
  }
}

export interface PointInBand {
  /** Metres east and north of the fix. */
  readonly x: number;
  readonly y: number;
  readonly alongM: number;
  readonly asideM: number;
}

/** The hazard's point nearest the course line within the band, of several such the first on the way. */
export function nearestInBand({ segs }: HazardShape, { ux, uy }: HazardCourse, band: CourseBand): PointInBand | null {
  const { fromM, toM } = band;
  const widest = band.halfWidthM(toM);
  let best = Number.POSITIVE_INFINITY;
  let bestAlong = 0;
  let bestAside = 0;
  const offer = (along: number, aside: number) => {
    const off = Math.abs(aside);
    if (off >= best - ALIKE_M && !(off <= best + ALIKE_M && along < bestAlong)) return;
    best = off;
    bestAlong = along;
    bestAside = aside;
  };
  for (let i = 0; i < segs.length; i += 4) {
    const x0 = segs[i] as number;
    const y0 = segs[i + 1] as number;
    const x1 = segs[i + 2] as number;
    const y1 = segs[i + 3] as number;
    const along0 = x0 * ux + y0 * uy;
    const along1 = x1 * ux + y1 * uy;
    if ((along0 < fromM && along1 < fromM) || (along0 > toM && along1 > toM)) continue;
    const aside0 = x0 * uy - y0 * ux;
    const aside1 = x1 * uy - y1 * ux;
    if ((aside0 > widest && aside1 > widest) || (aside0 < -widest && aside1 < -widest)) continue;
    if (x0 === x1 && y0 === y1) {
      if (Math.abs(aside0) <= band.halfWidthM(along0)) offer(along0, aside0);
      continue;
    }
    const { pieces } = band;
    const first = Math.min(along0, along1);
    const last = Math.max(along0, along1);
    for (let k = 0; k + 3 < pieces.length; k += 2) {
      if ((pieces[k + 2] as number) < first || (pieces[k] as number) > last) continue;
      const span = clipToPiece(along0, aside0, along1, aside1, pieces, k);
      if (!span) continue;
      const [t0, t1] = span;
      const start = aside0 + t0 * (aside1 - aside0);
      const end = aside0 + t1 * (aside1 - aside0);
      offer(along0 + t0 * (along1 - along0), start);
      offer(along0 + t1 * (along1 - along0), end);
      if (start * end < 0) offer(along0 + (aside0 / (aside0 - aside1)) * (along1 - along0), 0);
    }
  }
  if (best === Number.POSITIVE_INFINITY) return null;
  return {
    x: bestAlong * ux + bestAside * uy,
    y: bestAlong * uy - bestAside * ux,
    alongM: bestAlong,
    asideM: best,
  };
}

/** The part of the segment, as two fractions of it, that lies in the piece which begins at cut `k`. */
function clipToPiece(
  along0: number,
  aside0: number,
  along1: number,
  aside1: number,
  pieces: Float64Array,
  k: number,
): readonly [number, number] | null {
  const from = pieces[k] as number;
  const half = pieces[k + 1] as number;
  const to = pieces[k + 2] as number;
  const slope = to > from ? ((pieces[k + 3] as number) - half) / (to - from) : 0;
  let t0 = 0;
  let t1 = 1;
  for (let edge = 0; edge < 4; edge++) {
    // How far within the edge each end lies.
    const [in0, in1] =
      edge === 0
        ? [along0 - from, along1 - from]
        : edge === 1
          ? [to - along0, to - along1]
          : edge === 2
            ? [half + slope * (along0 - from) - aside0, half + slope * (along1 - from) - aside1]
            : [half + slope * (along0 - from) + aside0, half + slope * (along1 - from) + aside1];
    if (in0 < 0 && in1 < 0) return null;
    if (in0 < 0) t0 = Math.max(t0, in0 / (in0 - in1));
    else if (in1 < 0) t1 = Math.min(t1, in0 / (in0 - in1));
    if (t0 > t1) return null;
  }
  return [t0, t1];
}

/** Whether the hazard meets the straight strip that runs that way from the fix. */
export function inCorridor({ segs }: HazardShape, directionDeg: number, lengthM: number, halfWidthM: number): boolean {
  const { ux, uy } = unitVector(directionDeg);
  for (let i = 0; i < segs.length; i += 4) {
    const x0 = segs[i] as number;
    const y0 = segs[i + 1] as number;
    const x1 = segs[i + 2] as number;
    const y1 = segs[i + 3] as number;
    const [along0, aside0] = [x0 * ux + y0 * uy, x0 * uy - y0 * ux];
    const [along1, aside1] = [x1 * ux + y1 * uy, x1 * uy - y1 * ux];
    if (segmentInBox(along0, aside0, along1, aside1, 0, -halfWidthM, lengthM, halfWidthM)) return true;
  }
  return false;
}
