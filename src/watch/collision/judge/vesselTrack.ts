// The track of one vessel: a filter of position and velocity that turns with her, fed by her reports.

import { type AisTarget, COG_MIN_KN } from "../../../data/ais/aisTarget.ts";
import { DEG, type LatLon, metresFrom, offsetMetres, signedDeg, wrapLon } from "../../../geo.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { KNOT_MPS } from "../../../units.ts";
import { type Covariance, driftRate, reportNoise, velocityNoise } from "./motionNoise.ts";
import { kindOf, type VesselKind } from "./vesselKind.ts";

export interface TargetTrack {
  lat: number;
  lon: number;
  /** Metres per second. */
  ve: number;
  vn: number;
  /** The covariance of east, north, `ve` and `vn`: four rows of four. */
  P: Float64Array;
  /** Rate of turn, degrees a minute, positive to starboard. */
  rot: number;
  /** Monotonic time of the last report. */
  tMs: number;
  /** Monotonic times of the last reports, the oldest first. */
  readonly reports: number[];
  /** The identity of the last report. */
  key: string;
  /** The course last reported, and how fast it had changed until then. */
  course: number | null;
  change: number;
  /** The last report lay where the vessel cannot have gone. */
  strayed: boolean;
}

/** 99.9 % of all true reports lie within: the chi-square distribution with two degrees of freedom. */
export const GATE_NIS = 13.82;
/** Their gaps tell how long the next one may take. */
const REPORTS_KEPT = 6;
/** Of a vessel that has not told her speed. */
const UNKNOWN_SPEED_MPS = 8;
/** What is slower is the yaw of a vessel that holds her course. */
const TURN_MIN_DEG_PER_MIN = 5;
/** How long a turn goes on unreported. */
const TURN_FADES_S = 60;
/** Below it a course says little of where the bow swings. */
const TURN_SPEED_MIN_KN = 2;
/** How much faster than reported a vessel may have gone, and how far from where. */
const FASTER = 1.5;
const REACH_M = 100;

export function startTrack(report: AisTarget, tMs: number, key: string): TargetTrack {
  const { lat, lon, rot } = report;
  const track: TargetTrack = {
    lat,
    lon,
    ve: 0,
    vn: 0,
    P: new Float64Array(16),
    rot: rot ?? 0,
    tMs,
    reports: [tMs],
    key,
    course: courseOf(report),
    change: rot ?? 0,
    strayed: false,
  };
  beginAt(track, report);
  return track;
}

/** The vessel as reported, whatever was known before. */
function beginAt(track: TargetTrack, report: AisTarget): void {
  const variance = reportNoise(report).pos ** 2;
  track.lat = report.lat;
  track.lon = report.lon;
  track.P.fill(0);
  track.P[0] = variance;
  track.P[5] = variance;
  takeVelocity(
    track,
    reportVelocity(report) ?? { ve: 0, vn: 0, noise: [UNKNOWN_SPEED_MPS ** 2, 0, UNKNOWN_SPEED_MPS ** 2] },
  );
}

/** The velocity as reported: it no longer says anything of the position. */
function takeVelocity(track: TargetTrack, { ve, vn, noise }: ReportedVelocity): void {
  const { P } = track;
  track.ve = ve;
  track.vn = vn;
  P[2] = P[3] = P[6] = P[7] = P[8] = P[9] = P[12] = P[13] = 0;
  P[10] = noise[0];
  P[11] = P[14] = noise[1];
  P[15] = noise[2];
}

export interface ReportedVelocity {
  readonly ve: number;
  readonly vn: number;
  readonly noise: Covariance;
}

/** Nothing without a usable speed and course; a vessel that hardly moves needs no course. */
export function reportVelocity(report: AisTarget): ReportedVelocity | null {
  const { sog, cog } = report;
  if (!isFiniteNumber(sog) || sog < 0) return null;
  if (!isFiniteNumber(cog)) return sog < COG_MIN_KN ? { ve: 0, vn: 0, noise: velocityNoise(report, 0, 0) } : null;
  const speed = sog * KNOT_MPS;
  const course = cog * DEG;
  return { ve: speed * Math.sin(course), vn: speed * Math.cos(course), noise: velocityNoise(report, speed, course) };
}

/** A copy that can be predicted; the list of reports is shared. */
export function copyTrack(track: TargetTrack): TargetTrack {
  const { lat, lon, ve, vn, P, rot, tMs, reports, key, course, change, strayed } = track;
  return { lat, lon, ve, vn, P: P.slice(), rot, tMs, reports, key, course, change, strayed };
}

/** Moves the vessel on by so many seconds, in place: along the arc of her turn, less certain the longer it takes. */
export function predict(track: TargetTrack, dtS: number, kind: VesselKind): void {
  if (dtS <= 0) return;
  const { ve, vn, rot } = track;
  const fade = Math.exp(-dtS / TURN_FADES_S);
  const angle = (rot / 60) * DEG * TURN_FADES_S * (1 - fade);
  const sin = Math.sin(angle);
  const cos = Math.cos(angle);
  // How far a metre per second leads ahead and to starboard.
  const ahead = Math.abs(angle) < 1e-9 ? dtS : (sin / angle) * dtS;
  const aside = Math.abs(angle) < 1e-9 ? 0 : ((1 - cos) / angle) * dtS;
  const to = offsetMetres(track, ve * ahead + vn * aside, vn * ahead - ve * aside);
  track.lat = to.lat;
  track.lon = wrapLon(to.lon);
  track.ve = ve * cos + vn * sin;
  track.vn = vn * cos - ve * sin;
  track.rot = rot * fade;
  spread(track.P, ahead, aside, cos, sin);
  const [ee, en, nn] = driftRate(kind, ve, vn);
  addDrift(track.P, dtS, ee, en, nn);
}

/** P becomes F · P · Fᵀ, where F adds the way made to the position and turns the velocity. */
function spread(P: Float64Array, ahead: number, aside: number, cos: number, sin: number): void {
  // F times the columns, then the same for the rows: P is symmetric.
  for (let pass = 0; pass < 2; pass++) {
    const [step, next] = pass === 0 ? [1, 4] : [4, 1];
    for (let i = 0; i < 4; i++) {
      const at = i * step;
      const e = P[at + 2 * next] as number;
      const n = P[at + 3 * next] as number;
      P[at] = (P[at] as number) + ahead * e + aside * n;
      P[at + next] = (P[at + next] as number) - aside * e + ahead * n;
      P[at + 2 * next] = cos * e + sin * n;
      P[at + 3 * next] = cos * n - sin * e;
    }
  }
}

/** A velocity that wanders carries the position along. */
function addDrift(P: Float64Array, dtS: number, ee: number, en: number, nn: number): void {
  const both = dtS ** 2 / 2;
  const place = dtS ** 3 / 3;
  const add = (at: number, value: number) => {
    P[at] = (P[at] as number) + value;
  };
  add(0, ee * place);
  add(1, en * place);
  add(4, en * place);
  add(5, nn * place);
  add(2, ee * both);
  add(8, ee * both);
  add(3, en * both);
  add(12, en * both);
  add(6, en * both);
  add(9, en * both);
  add(7, nn * both);
  add(13, nn * both);
  add(10, ee * dtS);
  add(11, en * dtS);
  add(14, en * dtS);
  add(15, nn * dtS);
}

/** Takes a newer report, in place. */
export function foldReport(track: TargetTrack, report: AisTarget, tMs: number, key: string): void {
  const gapS = (tMs - track.tMs) / 1000;
  const from = { lat: track.lat, lon: track.lon };
  const speedBefore = Math.hypot(track.ve, track.vn);
  const measured = reportVelocity(report);
  predict(track, gapS, kindOf(report));
  const [east, north] = metresFrom(track, report);
  const { pos } = reportNoise(report);
  const noise: Covariance = [pos ** 2, 0, pos ** 2];
  const fits = nis(track.P, 0, noise, east, north) <= GATE_NIS;
  const speed = Math.max(speedBefore, measured ? Math.hypot(measured.ve, measured.vn) : 0);
  // A single position that she cannot have reached is passed over.
  const isStray = !fits && !track.strayed && !canReach(from, report, FASTER * speed * gapS + REACH_M);
  if (fits) {
    correct(track, 0, noise, east, north);
    if (measured) correctVelocity(track, measured);
  } else if (!isStray) {
    // She altered course or speed, or it was the earlier reports that strayed.
    beginAt(track, report);
  }
  track.strayed = isStray;
  if (!isStray) followTurn(track, report, gapS);
  track.tMs = tMs;
  track.key = key;
  track.reports.push(tMs);
  if (track.reports.length > REPORTS_KEPT) track.reports.shift();
}

function canReach(from: LatLon, to: LatLon, withinM: number): boolean {
  return Math.hypot(...metresFrom(from, to)) <= withinM;
}

/** A velocity beyond the gate is a new course: what was held of the old one is worth nothing. */
function correctVelocity(track: TargetTrack, measured: ReportedVelocity): void {
  const { ve, vn, noise } = measured;
  const [de, dn] = [ve - track.ve, vn - track.vn];
  if (nis(track.P, 2, noise, de, dn) > GATE_NIS) takeVelocity(track, measured);
  else correct(track, 2, noise, de, dn);
}

/** The innovation squared over what both sides leave open; `at`: 0 for the position, 2 for the velocity. */
function nis(P: Float64Array, at: 0 | 2, [ree, ren, rnn]: Covariance, y0: number, y1: number): number {
  const i = 5 * at;
  const a = (P[i] as number) + ree;
  const b = (P[i + 1] as number) + ren;
  const d = (P[i + 5] as number) + rnn;
  return (d * y0 * y0 - 2 * b * y0 * y1 + a * y1 * y1) / (a * d - b * b);
}

/** The Kalman step for two measured numbers of the state. */
function correct(track: TargetTrack, at: 0 | 2, [ree, ren, rnn]: Covariance, y0: number, y1: number): void {
  const { P } = track;
  const i = 5 * at;
  const a = (P[i] as number) + ree;
  const b = (P[i + 1] as number) + ren;
  const d = (P[i + 5] as number) + rnn;
  const det = a * d - b * b;
  const before = P.slice();
  const moved = [0, 0, 0, 0];
  for (let row = 0; row < 4; row++) {
    const p0 = before[4 * row + at] as number;
    const p1 = before[4 * row + at + 1] as number;
    const k0 = (p0 * d - p1 * b) / det;
    const k1 = (p1 * a - p0 * b) / det;
    moved[row] = k0 * y0 + k1 * y1;
    for (let column = 0; column < 4; column++) {
      P[4 * row + column] =
        (before[4 * row + column] as number) -
        k0 * (before[4 * at + column] as number) -
        k1 * (before[4 * (at + 1) + column] as number);
    }
  }
  const [east = 0, north = 0, de = 0, dn = 0] = moved;
  const to = offsetMetres(track, east, north);
  track.lat = to.lat;
  track.lon = wrapLon(to.lon);
  track.ve += de;
  track.vn += dn;
}

function courseOf({ sog, cog }: AisTarget): number | null {
  return isFiniteNumber(cog) && isFiniteNumber(sog) && sog >= TURN_SPEED_MIN_KN ? cog : null;
}

/**
 * She turns as far as two witnesses agree: the change of her course, and her turn indicator or, without one, the change
 * before it. A yaw or a single tack is no turn that goes on.
 */
function followTurn(track: TargetTrack, report: AisTarget, gapS: number): void {
  const course = courseOf(report);
  const isKnown = course !== null && track.course !== null && gapS > 0;
  const change = isKnown ? (signedDeg(course - (track.course ?? 0)) / gapS) * 60 : 0;
  const witness = report.rot ?? track.change;
  const agreed = change * witness > 0 ? Math.min(Math.abs(change), Math.abs(witness)) : 0;
  track.rot = agreed < TURN_MIN_DEG_PER_MIN ? 0 : Math.sign(change) * agreed;
  track.change = change;
  track.course = course;
}

/** How far a new report lies from where the track had the vessel, in units of what both leave open. */
export interface Innovation {
  readonly gapS: number;
  readonly pos: number;
  readonly along: number;
  readonly across: number;
  /** Null where the report tells no velocity. */
  readonly vel: number | null;
  readonly vAlong: number | null;
  readonly vAcross: number | null;
}

/** For calibrating the filter; the track stays as it is. */
export function innovation(track: TargetTrack, report: AisTarget, tMs: number): Innovation {
  const gapS = (tMs - track.tMs) / 1000;
  const ahead = copyTrack(track);
  predict(ahead, gapS, kindOf(report));
  const { P, ve, vn } = ahead;
  const [east, north] = metresFrom(ahead, report);
  const { pos } = reportNoise(report);
  const noise: Covariance = [pos ** 2, 0, pos ** 2];
  const speed = Math.hypot(ve, vn);
  const [ue, un] = speed === 0 ? [0, 1] : [ve / speed, vn / speed];
  const measured = reportVelocity(report);
  const [de, dn] = measured ? [measured.ve - ve, measured.vn - vn] : [0, 0];
  return {
    gapS,
    pos: nis(P, 0, noise, east, north),
    along: nisAlong(P, 0, noise, east, north, ue, un),
    across: nisAlong(P, 0, noise, east, north, un, -ue),
    vel: measured && nis(P, 2, measured.noise, de, dn),
    vAlong: measured && nisAlong(P, 2, measured.noise, de, dn, ue, un),
    vAcross: measured && nisAlong(P, 2, measured.noise, de, dn, un, -ue),
  };
}

/** The same in one direction alone. */
function nisAlong(
  P: Float64Array,
  at: 0 | 2,
  [ree, ren, rnn]: Covariance,
  y0: number,
  y1: number,
  u0: number,
  u1: number,
): number {
  const i = 5 * at;
  const a = (P[i] as number) + ree;
  const b = (P[i + 1] as number) + ren;
  const d = (P[i + 5] as number) + rnn;
  return (u0 * y0 + u1 * y1) ** 2 / (a * u0 * u0 + 2 * b * u0 * u1 + d * u1 * u1);
}
