// Where a vessel is now, by her last report, and where she and the own boat will pass each other.
import { DEG, type LatLon, offsetMetres, wrap360 } from "../../geo.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { KNOT_MPS } from "../../units.ts";
import { type AisTarget, aisStaleS, COG_MIN_KN } from "./aisTarget.ts";

/** A turn slower than this is none, radians a second. */
const STRAIGHT = 1e-6;
/** A closest point that is so near in time is now. */
const LEAST_AHEAD_S = 1;
/** A meeting further ahead is told and not drawn: until then much changes. */
const DRAWN_AHEAD_S = 30 * 60;
const LEAST_MPS = COG_MIN_KN * KNOT_MPS;

export interface MovingPlace extends LatLon {
  /** Over ground, metres per second. */
  readonly ve: number;
  readonly vn: number;
}

export interface ReckonedVessel extends MovingPlace {
  /** Where she heads, degrees true; null when nobody can tell. */
  readonly dir: number | null;
}

/** She makes way, and her last report is young enough to carry her on by it. */
export const isMoving = (target: AisTarget, ageS: number): boolean =>
  isFiniteNumber(target.sog) && target.sog >= COG_MIN_KN && isFiniteNumber(target.cog) && ageS < aisStaleS(target);

/** Carried on along her course, or along the arc that she turns on. */
export function deadReckonAis(target: AisTarget, ageS: number): ReckonedVessel {
  const { lat, lon, sog, cog, hdg } = target;
  if (!isMoving(target, ageS) || !isFiniteNumber(sog) || !isFiniteNumber(cog)) {
    return { lat, lon, ve: 0, vn: 0, dir: hdg ?? (isFiniteNumber(sog) && sog >= COG_MIN_KN ? (cog ?? null) : null) };
  }
  const rot = target.rot ?? 0;
  const v = sog * KNOT_MPS;
  const w = (rot * DEG) / 60;
  const from = cog * DEG;
  const to = from + w * ageS;
  const [east, north] =
    Math.abs(w) < STRAIGHT
      ? [v * ageS * Math.sin(from), v * ageS * Math.cos(from)]
      : [(v / w) * (Math.cos(from) - Math.cos(to)), (v / w) * (Math.sin(to) - Math.sin(from))];
  const dir = wrap360((hdg ?? cog) + (rot * ageS) / 60);
  return { ...offsetMetres(target, east, north), ve: v * Math.sin(to), vn: v * Math.cos(to), dir };
}

export interface Judged {
  /** Null for a vessel that could not be judged. */
  readonly cpaM: number | null;
  readonly tcpaS: number;
  /** Since that judgement. */
  readonly sinceS: number;
  /** She is now there. */
  readonly vessel: MovingPlace & { readonly underway: boolean };
  /** The own boat as she was judged. */
  readonly own: MovingPlace;
}

/** Both at the closest point. */
export interface ClosestGhosts {
  readonly vessel: LatLon;
  readonly own: LatLon;
  readonly vesselDir: number;
  readonly ownHeading: number;
}

export type Closing =
  | { readonly kind: "notClosing" }
  | {
      readonly kind: "closing";
      readonly cpaM: number;
      readonly tcpaS: number;
      /** To the closest point from now on. */
      readonly remainS: number;
      readonly ghost: ClosestGhosts | null;
    };

export function classifyClosing({ cpaM, tcpaS, sinceS, vessel, own }: Judged): Closing {
  const remainS = tcpaS - sinceS;
  if (cpaM === null || tcpaS < LEAST_AHEAD_S || remainS < 0) return { kind: "notClosing" };
  const isDrawn =
    vessel.underway && speedOf(vessel) >= LEAST_MPS && speedOf(own) >= LEAST_MPS && tcpaS <= DRAWN_AHEAD_S;
  const ghost = isDrawn
    ? {
        vessel: aheadOf(vessel, remainS),
        own: aheadOf(own, tcpaS),
        vesselDir: directionOf(vessel),
        ownHeading: directionOf(own),
      }
    : null;
  return { kind: "closing", cpaM, tcpaS, remainS, ghost };
}

const speedOf = ({ ve, vn }: MovingPlace) => Math.hypot(ve, vn);
const directionOf = ({ ve, vn }: MovingPlace) => wrap360(Math.atan2(ve, vn) / DEG);
export const aheadOf = (from: MovingPlace, seconds: number): LatLon =>
  offsetMetres(from, from.ve * seconds, from.vn * seconds);
