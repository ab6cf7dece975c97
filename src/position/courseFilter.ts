// The boat's course and speed as they are shown, and the motion that the depth alarms judge on.
import { compassDeg } from "../geo.ts";
import {
  COG_EMPTY,
  COG_GAP_S,
  type FilterFix,
  fixVelocity,
  provenWay,
  speedOf,
  stepVelocityFilter,
  type Velocity,
  type VelocityState,
} from "./velocityFilter.ts";

/** A velocity, or a speed whose direction nobody knows. Metres per second. */
export type Motion = { readonly v: Velocity } | { readonly speed: number };

export interface CourseFix {
  readonly lon: number;
  readonly lat: number;
  /** When it was observed, ms. */
  readonly time: number;
  readonly accuracy: number | null;
  /** Metres per second. */
  readonly speed: number | null;
  /** Degrees true. */
  readonly heading: number | null;
}

const AVG_KEEP_MS = 30_000;
/** Apart, so that a boat at anchor does not show a course that swings at random. */
const COG_ON_MPS = 0.25;
const COG_OFF_MPS = 0.15;
const GAP_MS = COG_GAP_S * 1000;

/** What the filter still holds at a receive time; the newer of velocity and bare speed. */
export function motionAt({ filt, speedOnly }: VelocityState, now: number): Motion | null {
  const velocity = filt && now - filt.rx <= GAP_MS ? filt : null;
  if (speedOnly && now - speedOnly.rx <= GAP_MS && !(velocity && velocity.rx > speedOnly.rx)) {
    return { speed: speedOnly.speed };
  }
  return velocity && { v: { ve: velocity.ve, vn: velocity.vn } };
}

/** Inside the anchor ring a speed without a direction is the boat swinging, not going anywhere. */
export function alarmMotionFrom(motion: Motion | null, insideRing: boolean): Motion | null {
  return motion && "speed" in motion && insideRing ? { speed: 0 } : motion;
}

export function courseOf(motion: Motion | null): { speed: number | null; heading: number | null } {
  if (!motion) return { speed: null, heading: null };
  if ("speed" in motion) return { speed: motion.speed, heading: null };
  const speed = speedOf(motion.v);
  return { speed, heading: speed > 0 ? compassDeg(motion.v.ve, motion.v.vn) : null };
}

export class CourseFilter {
  private state: VelocityState = COG_EMPTY;
  private previous: FilterFix | null = null;
  private trail: (Velocity & { readonly rx: number })[] = [];
  private courseShown = false;

  /** `rx`: when the fix was handed in, on the clock that the readers' `now` is on. */
  update(fix: CourseFix, rx: number): void {
    const { lon, lat, time, accuracy } = fix;
    const next: FilterFix = { lon, lat, time, rx, accuracy };
    const before = this.state.filt;
    const velocity = fixVelocity(fix.speed, fix.heading);
    this.state = stepVelocityFilter(this.state, this.previous, next, velocity, fix.speed);
    this.previous = next;
    const { filt } = this.state;
    if (!filt || filt === before) return;
    this.trail.push({ rx, ve: filt.ve, vn: filt.vn });
    const kept = this.trail.findIndex((sample) => rx - sample.rx <= AVG_KEEP_MS);
    if (kept > 0) this.trail.splice(0, kept);
  }

  /** Another antenna reads another place: no chord may join its fixes to the old ones. The velocity goes on. */
  sourceChanged(): void {
    this.previous = null;
    this.state = { ...this.state, track: [] };
  }

  /** The source itself is gone. */
  reset(): void {
    this.state = COG_EMPTY;
    this.previous = null;
    this.trail = [];
    this.courseShown = false;
  }

  /** For the display; zero without one. Alarms read `motion`. */
  get velocity(): Velocity {
    const { filt } = this.state;
    return filt ? { ve: filt.ve, vn: filt.vn } : { ve: 0, vn: 0 };
  }

  /** Whether `velocity` is one, and not only zero for want of any. */
  get hasVelocity(): boolean {
    return this.state.filt !== null;
  }

  /** Decides anew whether a course is shown. */
  course(): { cog: number | null; sog: number } {
    const { ve, vn } = this.velocity;
    const sog = speedOf({ ve, vn });
    this.courseShown = sog > (this.courseShown ? COG_OFF_MPS : COG_ON_MPS);
    return { cog: this.courseShown ? compassDeg(ve, vn) : null, sog };
  }

  /** The way that she made over the last fixes, for a GPS that tells no speed; null while it may be their errors alone. */
  way(now: number): { readonly cog: number; readonly sog: number } | null {
    const [first] = this.state.track;
    const last = this.previous;
    if (!first || !last || now - (last.rx ?? last.time) > GAP_MS) return null;
    const v = provenWay(first, last);
    return v && { cog: compassDeg(v.ve, v.vn), sog: speedOf(v) };
  }

  /** As of the last `course`. */
  get shown(): boolean {
    return this.courseShown;
  }

  motion(insideRing: boolean, now: number): Motion | null {
    return alarmMotionFrom(motionAt(this.state, now), insideRing);
  }

  /** The latest fix's velocity is still unproven. */
  get awaitingChord(): boolean {
    return this.previous !== null && this.state.waiting === this.previous;
  }

  /** When the motion goes stale if no fix comes. */
  get motionUntil(): number | null {
    const { filt, speedOnly } = this.state;
    if (!filt && !speedOnly) return null;
    return Math.max(filt?.rx ?? Number.NEGATIVE_INFINITY, speedOnly?.rx ?? Number.NEGATIVE_INFINITY) + GAP_MS + 1;
  }

  /** The mean velocity over the last seconds, for a steady readout. No alarm reads it. */
  averaged(windowS: number, now: number): (Velocity & { readonly cog: number | null; readonly sog: number }) | null {
    const samples = this.trail.filter((sample) => now - sample.rx <= windowS * 1000);
    if (samples.length === 0) return null;
    const ve = samples.reduce((sum, sample) => sum + sample.ve, 0) / samples.length;
    const vn = samples.reduce((sum, sample) => sum + sample.vn, 0) / samples.length;
    return { cog: this.courseShown ? compassDeg(ve, vn) : null, sog: speedOf({ ve, vn }), ve, vn };
  }

  /** When `averaged` answers something else although no fix comes. */
  averageChangesAt(windowS: number, now: number): number | null {
    const next = this.trail.find((sample) => sample.rx + windowS * 1000 >= now);
    return next ? next.rx + windowS * 1000 + 1 : null;
  }
}
