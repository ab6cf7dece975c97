// A boat's velocity over ground, believed only when the track of her fixes bears it out.
import { DEG, localOffsetM } from "../geo.ts";
import { isFiniteNumber, isPositiveNumber, median } from "../numbers.ts";

/** East and north, metres per second. */
export interface Velocity {
  readonly ve: number;
  readonly vn: number;
}

export interface FilterFix {
  readonly lon: number;
  readonly lat: number;
  /** When the fix was observed, ms. Chords and the filter's own ages run on this clock. */
  readonly time: number;
  /** When it was handed in, ms; `time` where absent. What is shown and judged goes stale on this clock. */
  readonly rx?: number;
  /** Metres. */
  readonly accuracy: number | null;
}

export interface FilteredVelocity extends Velocity {
  readonly t: number;
  /** When it was set or last confirmed. */
  readonly rx: number;
}

export interface VelocityState {
  readonly filt: FilteredVelocity | null;
  /** The fixes of the last 10 s, the latest included. */
  readonly track: readonly FilterFix[];
  /** Since when a new velocity must prove itself. */
  readonly since: number | null;
  /** The fix whose velocity still waits for the track to bear it out. */
  readonly waiting: FilterFix | null;
  /** A speed without a course, metres per second. */
  readonly speedOnly: { readonly speed: number; readonly t: number; readonly rx: number } | null;
}

export const COG_EMPTY: VelocityState = { filt: null, track: [], since: null, waiting: null, speedOnly: null };

/** How long a velocity stands unconfirmed, and how far back the track is asked to prove a new one. */
export const COG_GAP_S = 10;
const COG_TAU_S = 1.5;
/** A shorter pause is a line that stutters: fast receivers would have to prove their velocity for ever. */
const MISSED_MIN_MS = 2000;
const BOAT_ACCEL_MAX_MPS2 = 3;
const BOAT_TURN_MAX_RADPS = 25 * DEG;
const AT_REST: Velocity = { ve: 0, vn: 0 };

/** Null without a speed, or with one above 0 that has no course. The speed may be in any unit. */
export function fixVelocity(speed: number | null | undefined, courseDeg: number | null | undefined): Velocity | null {
  if (!isFiniteNumber(speed)) return null;
  if (speed <= 0) return AT_REST;
  if (!isFiniteNumber(courseDeg)) return null;
  return { ve: speed * Math.sin(courseDeg * DEG), vn: speed * Math.cos(courseDeg * DEG) };
}

/** How far a value smoothed over `tauMs` moves towards the next one. */
export function smoothingWeight(intervalMs: number, tauMs: number): number {
  return -Math.expm1(-Math.max(0, intervalMs) / tauMs);
}

export function smoothVelocity(previous: Velocity, next: Velocity, intervalMs: number, tauMs: number): Velocity {
  const weight = smoothingWeight(intervalMs, tauMs);
  return {
    ve: previous.ve + (next.ve - previous.ve) * weight,
    vn: previous.vn + (next.vn - previous.vn) * weight,
  };
}

// The chord between two fixes against a velocity

interface Chord extends Velocity {
  readonly seconds: number;
  /** What the position errors of both fixes may add to its speed; null when either error is unknown. */
  readonly errorMps: number | null;
}

function chordOf(from: FilterFix, to: FilterFix): Chord | null {
  const seconds = (to.time - from.time) / 1000;
  if (!(seconds > 0)) return null;
  const { east, north } = localOffsetM(from, to);
  const known = isPositiveNumber(from.accuracy) && isPositiveNumber(to.accuracy);
  return {
    ve: east / seconds,
    vn: north / seconds,
    seconds,
    errorMps: known ? ((from.accuracy ?? 0) + (to.accuracy ?? 0)) / seconds : null,
  };
}

const apart = (a: Velocity, b: Velocity) => Math.hypot(a.ve - b.ve, a.vn - b.vn);
export const speedOf = (v: Velocity): number => Math.hypot(v.ve, v.vn);

/** Whether a difference from the chord lies within the position errors and what a boat can change on the way. */
function agrees(chord: Chord | null, difference: (chord: Chord) => number): boolean {
  if (chord === null || chord.seconds > COG_GAP_S) return true;
  if (chord.errorMps === null) return false;
  const change = (BOAT_ACCEL_MAX_MPS2 + speedOf(chord) * BOAT_TURN_MAX_RADPS) * chord.seconds;
  return difference(chord) <= chord.errorMps + change;
}

/** True also where there is nothing to judge by: no time between the fixes, or more than 10 s. */
export function velocityAgreesWithTrack(previous: FilterFix, fix: FilterFix, velocity: Velocity): boolean {
  return agrees(chordOf(previous, fix), (chord) => apart(velocity, chord));
}

function speedAgreesWithTrack(previous: FilterFix, fix: FilterFix, speed: number): boolean {
  return agrees(chordOf(previous, fix), (chord) => Math.abs(speed - speedOf(chord)));
}

const fits = (chord: Chord | null, velocity: Velocity) =>
  chord !== null && chord.errorMps !== null && apart(velocity, chord) <= chord.errorMps;

/** Whether the position errors alone explain the difference between velocity and chord. */
export function withinAccuracy(previous: FilterFix, fix: FilterFix, velocity: Velocity): boolean {
  return fits(chordOf(previous, fix), velocity);
}

/** The velocity from one fix to another; null where position errors may explain all of it. */
export function provenWay(from: FilterFix, to: FilterFix): Velocity | null {
  const chord = chordOf(from, to);
  return chord && !fits(chord, AT_REST) && chord.errorMps !== null ? chord : null;
}

/** Whether some earlier fix tells this velocity from both standing still and the velocity held so far. */
function bornOut(velocity: Velocity, fix: FilterFix, earlier: readonly FilterFix[], held: Velocity | null): boolean {
  const others = [AT_REST, ...(held ? [held] : [])].filter((v) => v.ve !== velocity.ve || v.vn !== velocity.vn);
  return earlier.some((from) => {
    const chord = chordOf(from, fix);
    return fits(chord, velocity) && !others.some((other) => fits(chord, other));
  });
}

// One step

/** `velocity` is the fix's own, from its speed and course. */
export function stepVelocityFilter(
  state: VelocityState,
  previous: FilterFix | null,
  fix: FilterFix,
  velocity: Velocity | null,
  speed: number | null,
): VelocityState {
  const earlier = state.track.filter((held) => held.time < fix.time && fix.time - held.time <= COG_GAP_S * 1000);
  const missed = previous
    ? !isProving(state, fix) &&
      fix.time - previous.time >= Math.max(MISSED_MIN_MS, 2 * (cadenceMs(state.track) ?? Number.POSITIVE_INFINITY))
    : state.filt !== null;
  return { ...stepFilter(state, previous, fix, velocity, speed, earlier, missed), track: [...earlier, fix] };
}

/**
 * A proof goes on over a pause: where a line loses every third sentence, one that began anew with each would never end, and
 * a boat that makes way would count as lying still. What she did meanwhile shows in the chords all the same.
 */
function isProving({ since }: VelocityState, { time }: FilterFix): boolean {
  return since !== null && Math.abs(time - since) <= COG_GAP_S * 1000;
}

/** The usual time between fixes. */
function cadenceMs(track: readonly FilterFix[]): number | null {
  const intervals: number[] = [];
  let last: FilterFix | undefined;
  for (const fix of track) {
    if (last && fix.time > last.time) intervals.push(fix.time - last.time);
    last = fix;
  }
  return intervals.length > 0 ? median(intervals) : null;
}

function stepFilter(
  state: VelocityState,
  previous: FilterFix | null,
  fix: FilterFix,
  velocity: Velocity | null,
  speed: number | null,
  earlier: readonly FilterFix[],
  missed: boolean,
): Omit<VelocityState, "track"> {
  const { filt, speedOnly } = state;
  const rx = fix.rx ?? fix.time;
  const ageS = (time: number) => (fix.time - time) / 1000;
  const stands = <T extends { readonly t: number }>(value: T | null) =>
    value && ageS(value.t) <= COG_GAP_S ? value : null;
  // A gap that begins long after this fix is one from before the clock was set back.
  const since = state.since !== null && ageS(state.since) < -COG_GAP_S ? null : state.since;
  const gapStart = missed ? fix.time : since;

  if (velocity === null) {
    const bareSpeed =
      isPositiveNumber(speed) && (!previous || speedAgreesWithTrack(previous, fix, speed))
        ? { speed, t: fix.time, rx }
        : stands(speedOnly);
    return { filt: stands(filt), since: gapStart, waiting: null, speedOnly: bareSpeed };
  }

  // A fix that comes late says nothing about the boat now.
  if (filt && ageS(filt.t) < 0 && Math.abs(rx - filt.rx) <= COG_GAP_S * 1000) {
    return { filt, since: gapStart, waiting: null, speedOnly };
  }

  const held = filt && ageS(filt.t) >= 0 ? stands(filt) : null;
  const gap = missed || (!held && (gapStart === null || earlier.length === 0));
  const from = gap ? fix.time : gapStart;
  const stamped = (v: Velocity): FilteredVelocity => ({ ve: v.ve, vn: v.vn, t: fix.time, rx });

  if (from !== null && ageS(from) <= COG_GAP_S) {
    const afterGap = earlier.filter((other) => other.time >= from);
    if (bornOut(velocity, fix, afterGap, held)) {
      return { filt: stamped(velocity), since: null, waiting: null, speedOnly: null };
    }
    const proof = from === fix.time ? earlier.slice(-1) : afterGap;
    const confirmed = held !== null && proof.length > 0 && proof.every((other) => withinAccuracy(other, fix, held));
    return { filt: held && confirmed ? stamped(held) : held, since: from, waiting: fix, speedOnly };
  }

  if (previous && !velocityAgreesWithTrack(previous, fix, velocity)) {
    return { filt: held, since: held ? null : from, waiting: null, speedOnly };
  }
  const next = held ? smoothVelocity(held, velocity, fix.time - held.t, COG_TAU_S * 1000) : velocity;
  return { filt: stamped(next), since: null, waiting: null, speedOnly: null };
}
