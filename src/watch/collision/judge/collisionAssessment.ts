// Judges one vessel against the own boat: how close they pass, and how likely she comes too close while there is time to act.

import { type AisTarget, aisIntervalS, COG_MIN_KN } from "../../../data/ais/aisTarget.ts";
import { compassDeg, DEG, type LatLon, metresFrom } from "../../../geo.ts";
import { KNOT_MPS, M_PER_NM } from "../../../units.ts";
import { halfWidth, insideRegion, type Points, reachFrom } from "./convexRegion.ts";
import { type DangerShape, dangerShape, regionsAbout } from "./dangerRegion.ts";
import { driftRate, noiseOf } from "./motionNoise.ts";
import {
  entryOf,
  framesOf,
  type PlaneCircle,
  type RelativeStart,
  staysClear,
  type Turn,
  wayOf,
} from "./relativeTrack.ts";
import { chanceOfEntry } from "./sampledEntry.ts";
import { ownHull } from "./vesselHull.ts";
import { type VesselKind, vesselKind } from "./vesselKind.ts";
import type { TargetTrack } from "./vesselTrack.ts";

export interface OwnState extends LatLon {
  /** Standard deviation of each axis, metres. */
  readonly posSigmaM: number;
  /** Over ground, metres per second; 0 without a course. */
  readonly ve: number;
  readonly vn: number;
  readonly velSigmaMps: number;
  readonly loaM: number;
  readonly beamM: number;
  /** Makes way on a course, and lies at no anchor. */
  readonly underWay: boolean;
}

export interface CollisionAssessment {
  /** The chance that the vessel comes into her alert room while there is time to act. */
  readonly p: number;
  readonly kind: VesselKind;
  readonly why: string;
  /** At the closest point of approach; infinite for a vessel not judged. */
  readonly cpaM: number;
  /** 0 when it lies behind. */
  readonly tcpaS: number;
  /** How far ahead was judged; 0 for a vessel not judged in full. */
  readonly horizonS: number;
  /** Ranks the vessels. */
  readonly score: number;
  /** On a collision course, by the strict test and by the looser one that keeps the flag. */
  readonly course: boolean;
  readonly courseHeld: boolean;
  /** The expected way enters the alert room within the horizon, while the two still close. */
  readonly counts: boolean;
}

const P_ON = 0.1;
const P_OFF = 0.03;
const REACTION_S = 30;
/** To react, and to act. */
const ACT_S = REACTION_S + 120;
const REPORT_WAITS = 2;
/** The own boat can evade at least so fast. */
const MANOEUVRE_SPEED_MPS = 2.5;
const COURSE_RANGE_M = 2 * M_PER_NM;
/** A collision course is followed while the chance that the vessel holds it stays above. */
const COURSE_ON = 0.5;
const COURSE_OFF = 0.25;
/** So many standard deviations clear, nothing needs sampling. */
const PRUNE_SIGMA = 5;
/** How much further than its edges the corners of a region move when it is grown: they are blunt. */
const CORNER = 2;
/** The alert room is drawn outside its circle. */
const ROOM_CORNER = 1.01;
const WEIGHT = { restricted: 4, commercial: 2, small: 1 } as const satisfies Record<VesselKind, number>;

const NO_FLAGS = { course: false, courseHeld: false, counts: false };
const NOT_JUDGED = { p: 0, horizonS: 0, score: 0, ...NO_FLAGS };

export function emptyAssessment(report: AisTarget): CollisionAssessment {
  return { cpaM: Number.POSITIVE_INFINITY, tcpaS: 0, ...NOT_JUDGED, ...vesselKind(report) };
}

/** Red at once when she comes close if both go on; else by the chance, which must fall further to clear her. */
export function isRed({ counts, p }: CollisionAssessment, wasRed: boolean): boolean {
  return counts || p >= (wasRed ? P_OFF : P_ON);
}

/** From the own place and velocity relative to the vessel. `t` is negative when the pass lies behind. */
export function closestPass(pe: number, pn: number, we: number, wn: number): { t: number; cpaM: number } {
  const w2 = we * we + wn * wn;
  const t = w2 > 1e-9 ? -(pe * we + pn * wn) / w2 : 0;
  const ahead = Math.max(0, t);
  return { t, cpaM: Math.hypot(pe + we * ahead, pn + wn * ahead) };
}

/** The longest of the vessel's last intervals; with few of them at least the usual one of her class and speed. */
export function reportIntervalS({ reports }: Pick<TargetTrack, "reports">, report: AisTarget): number {
  let longestMs = 0;
  for (let i = 1; i < reports.length; i++) {
    longestMs = Math.max(longestMs, (reports[i] as number) - (reports[i - 1] as number));
  }
  const longestS = longestMs / 1000;
  return reports.length > 3 ? longestS : Math.max(longestS, aisIntervalS(report));
}

/** `track`: predicted to now. `ageS`: since its last report. */
export function assess(track: TargetTrack, report: AisTarget, own: OwnState, ageS = 0): CollisionAssessment {
  const { kind, why } = vesselKind(report);
  const [pe, pn] = metresFrom(track, own);
  const [we, wn] = [own.ve - track.ve, own.vn - track.vn];
  const pass = closestPass(pe, pn, we, wn);
  const tcpaS = Math.max(0, pass.t);
  const speed = Math.hypot(track.ve, track.vn);
  const close = { kind, why, cpaM: pass.cpaM, tcpaS };
  // A vessel that lies still is no risk, whatever the own boat does.
  if (speed < COG_MIN_KN * KNOT_MPS) return { ...NOT_JUDGED, ...close };

  const { lambda } = noiseOf(kind);
  const heading = (report.hdg ?? compassDeg(track.ve, track.vn)) * DEG;
  const turn: Turn = { heading, w: (track.rot * DEG) / 60 };
  const start: RelativeStart = { pe, pn, ownE: own.ve, ownN: own.vn, vesselE: track.ve, vesselN: track.vn };
  const shape = dangerShape(report, speed);
  const relDeg = own.ve === 0 && own.vn === 0 ? null : compassDeg(own.ve, own.vn) - heading / DEG;
  const ownShape = ownHull(own.loaM, own.beamM, relDeg);
  const clearS = REACTION_S + halfWidthToClear(shape, ownShape, we, wn, heading) / evasionSpeed(own);
  const horizonS = Math.max(ACT_S, clearS) + REPORT_WAITS * reportIntervalS(track, report);
  const P = spreadOver(track, kind, Math.min(horizonS, tcpaS));
  const spreadP = Math.sqrt((P[0] as number) + (P[5] as number) + 2 * own.posSigmaM ** 2);
  const spreadV = Math.sqrt((P[10] as number) + (P[15] as number) + 2 * own.velSigmaMps ** 2);
  const holdsS = (chance: number) => -Math.log(chance) / lambda - ageS;
  const heldS = holdsS(COURSE_OFF);
  const marginM = (Math.min(tcpaS, heldS) * spreadV + spreadP) / Math.SQRT2;

  // Most vessels pass far off, and need no more than a circle about all their regions.
  const about = circleAbout(shape, ownShape);
  const isClear = staysClear(start, turn, horizonS, about, PRUNE_SIGMA * spreadP, PRUNE_SIGMA * spreadV);
  const isNear = Math.hypot(pe, pn) <= COURSE_RANGE_M && heldS > 0;
  const isFollowed = isNear && !staysClear(start, turn, heldS, about, CORNER * marginM);
  if (isClear && !isFollowed) return { horizonS, p: 0, score: 0, ...NO_FLAGS, ...close };

  const regions = regionsAbout(shape, ownShape);
  const frames = framesOf(turn, horizonS);
  const way = wayOf(start, frames);
  const isApart = !insideRegion(regions.hulls, way[0] as number, way[1] as number);
  const entersWithin = (seconds: number, grownM: number) =>
    seconds > 0 && entryOf(wayOf(start, framesOf(turn, seconds)), regions.region, grownM) >= 0;
  // The relative velocity must stand out of what it may be off.
  const isKnown = Math.hypot(we, wn) >= Math.SQRT2 * spreadV;
  const course = isFollowed && isApart && isKnown && entersWithin(holdsS(COURSE_ON), 0);
  const courseHeld = isFollowed && isApart && entersWithin(heldS, marginM);
  const counts = pass.t > 0 && entryOf(way, regions.room) >= 0;
  const p = isClear ? 0 : Math.exp(-lambda * ageS) * chanceOfEntry(start, turn, { P, ...own }, regions, frames, lambda);
  return { p, horizonS, score: p * WEIGHT[kind] * Math.hypot(we, wn), course, courseHeld, counts, ...close };
}

const evasionSpeed = ({ ve, vn }: OwnState) => Math.max(Math.hypot(ve, vn), MANOEUVRE_SPEED_MPS);

/** Half of the danger region's width across the relative course: so far sideways clears it. */
function halfWidthToClear(danger: DangerShape, own: Points, we: number, wn: number, heading: number): number {
  const w = Math.hypot(we, wn);
  if (w <= 1e-6) return regionsAbout(danger, own).region.radius;
  const [sin, cos] = [Math.sin(heading), Math.cos(heading)];
  const [ux, uy] = [(we * sin + wn * cos) / w, (we * cos - wn * sin) / w];
  return halfWidth(danger.shape, ux, uy) + halfWidth(own, ux, uy);
}

/** It holds the danger region and the alert room. */
function circleAbout({ shape, hx, hy, roomM }: DangerShape, own: Points): PlaneCircle {
  return { cx: hx, cy: hy, radius: Math.max(reachFrom(shape, hx, hy) + reachFrom(own, 0, 0), ROOM_CORNER * roomM) };
}

/** The track's covariance with what the velocity drifts by on the way to the pass. */
function spreadOver({ P, ve, vn }: TargetTrack, kind: VesselKind, seconds: number): Float64Array {
  const [ee, en, nn] = driftRate(kind, ve, vn);
  const grown = P.slice();
  const growth = seconds / 3;
  grown[10] = (P[10] as number) + ee * growth;
  grown[11] = (P[11] as number) + en * growth;
  grown[14] = (P[14] as number) + en * growth;
  grown[15] = (P[15] as number) + nn * growth;
  return grown;
}
