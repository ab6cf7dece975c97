// How far AIS reports are off, and how a vessel's motion wanders between them. Covariances are east-east, east-north,
// north-north.

import type { AisTarget } from "../../../data/ais/aisTarget.ts";
import { DEG } from "../../../geo.ts";
import { KNOT_MPS } from "../../../units.ts";
import type { VesselKind } from "./vesselKind.ts";

export type Covariance = readonly [ee: number, en: number, nn: number];

export interface MotionNoise {
  /** What the heading and the speed wander by in a minute. */
  readonly headingDeg: number;
  readonly speedKn: number;
  /** How often the vessel alters course, per second. */
  readonly lambda: number;
}

export const NOISE = {
  ship: { headingDeg: 1, speedKn: 0.1, lambda: 1 / 1800 },
  small: { headingDeg: 3, speedKn: 0.3, lambda: 1 / 900 },
} as const satisfies Record<string, MotionNoise>;

export function noiseOf(kind: VesselKind): MotionNoise {
  return kind === "small" ? NOISE.small : NOISE.ship;
}

/** An unaugmented position is good for 10 m in 95 of 100 cases when it is flagged as accurate. */
const ACCURATE_SIGMA_M = 10 / 2.45;
const POSITION_SIGMA_M = 10;
/** Speeds come in tenths of a knot. */
const ROUNDING_VARIANCE = (0.1 * KNOT_MPS) ** 2 / 12;

/** Standard deviations of one report: of each axis of its position in metres, of its velocity, and of its course. */
export function reportNoise({ accurate, cls }: Pick<AisTarget, "accurate" | "cls">): {
  readonly pos: number;
  readonly vel: number;
  readonly wobbleDeg: number;
} {
  const pos = accurate ? ACCURATE_SIGMA_M : POSITION_SIGMA_M;
  return cls === "A" ? { pos, vel: 0.1 * KNOT_MPS, wobbleDeg: 1 } : { pos, vel: 0.2 * KNOT_MPS, wobbleDeg: 3 };
}

/** Of a reported velocity: speed in metres per second, course in radians. */
export function velocityNoise(report: Pick<AisTarget, "accurate" | "cls">, speed: number, course: number): Covariance {
  const { vel, wobbleDeg } = reportNoise(report);
  return rot2(vel ** 2 + ROUNDING_VARIANCE, vel ** 2 + (speed * wobbleDeg * DEG) ** 2, course);
}

/** Of a variance along a direction, in radians, and another one at right angles to it. */
export function rot2(along: number, across: number, direction: number): Covariance {
  const s = Math.sin(direction);
  const k = Math.cos(direction);
  return [along * s * s + across * k * k, (along - across) * s * k, along * k * k + across * s * s];
}

/** What a second adds to the covariance of the velocity. */
export function driftRate(kind: VesselKind, ve: number, vn: number): Covariance {
  const { headingDeg, speedKn } = noiseOf(kind);
  const along = (speedKn * KNOT_MPS) ** 2 / 60;
  const across = ((ve * ve + vn * vn) * (headingDeg * DEG) ** 2) / 60;
  return rot2(along, across, Math.atan2(ve, vn));
}
