// How fast a boat closes on a quay, from her positions.
import { type LatLon, metresFrom } from "../../geo.ts";
import { type QuayLine, quayFrame } from "./quayFrame.ts";

/** After a longer silence nobody knows how she moves. */
const GAP_MS = 10_000;
const RECENT_MS = 8000;
/**
 * Time constant of the filter: after 2.5 s about 63 % of a change has been taken over.
 */
const SMOOTH_MS = 2500;
const LEAST_FIXES = 4;
const LEAST_SPAN_MS = 2500;

interface TimedPlace extends LatLon {
  readonly time: number;
}

/** Metres a second. */
interface Velocity {
  readonly east: number;
  readonly north: number;
}

/**
 * Keeps two estimates from the same fixes: push updates a smoothed velocity and a window of recent
 * positions, through which steady fits a line on demand. Both answer null once the last fix is
 * more than GAP_MS old.
 */
export class ApproachVelocity {
  private recent: readonly TimedPlace[] = [];
  private last: TimedPlace | null = null;
  private filtered: Velocity | null = null;

  push(fix: TimedPlace): void {
    const { last } = this;
    this.last = fix;
    if (!last || fix.time <= last.time) {
      if (!last) this.recent = [fix];
      return;
    }
    // Above zero here, since fixes that are not newer have returned; the divisions below rely on
    // it.
    const ms = fix.time - last.time;
    // Speed across a long silence would be a mere average, so both estimates start again from this
    // fix.
    if (ms > GAP_MS) {
      this.filtered = null;
      this.recent = [fix];
      return;
    }
    this.recent = [...this.recent.filter(({ time }) => fix.time - time < RECENT_MS), fix];
    const [x, y] = metresFrom(last, fix);
    const raw = { east: (x * 1000) / ms, north: (y * 1000) / ms };
    // The first speed after a start is taken whole, as there is nothing to blend it with.
    const before = this.filtered ?? raw;
    // Weight grows with the time passed, so uneven fixes smooth alike: 1 s gives about 0.33.
    const part = 1 - Math.exp(-ms / SMOOTH_MS);
    this.filtered = {
      east: before.east + part * (raw.east - before.east),
      north: before.north + part * (raw.north - before.north),
    };
  }

  velocity(now: number): Velocity | null {
    return this.last && now - this.last.time <= GAP_MS ? this.filtered : null;
  }

  /** Through all recent positions: steadier, and a little later. */
  steady(now: number): Velocity | null {
    const { recent, last } = this;
    const spanMs = (last?.time ?? 0) - (recent[0]?.time ?? 0);
    if (!last || recent.length < LEAST_FIXES || now - last.time > GAP_MS || spanMs < LEAST_SPAN_MS) return null;
    const rows = recent.map((fix) => {
      const [x, y] = metresFrom(last, fix);
      return { s: (fix.time - last.time) / 1000, x, y };
    });
    const mean = (of: (row: (typeof rows)[number]) => number) =>
      rows.reduce((sum, row) => sum + of(row), 0) / rows.length;
    const [s, x, y] = [mean((row) => row.s), mean((row) => row.x), mean((row) => row.y)];
    // Least squares: covariance with time over the variance of time. Seconds -3 to 0 with x at -6,
    // -4, -2, 0 give 2.5 / 1.25 = 2 m/s east. The least span keeps the divisor above zero.
    const spread = mean((row) => (row.s - s) ** 2);
    return {
      east: mean((row) => (row.s - s) * (row.x - x)) / spread,
      north: mean((row) => (row.s - s) * (row.y - y)) / spread,
    };
  }

  /** Metres a second; positive while she closes on the line. */
  towardM(line: QuayLine, boatSide: LatLon, now: number): number | null {
    return toward(this.velocity(now), line, boatSide);
  }

  /**
   * Falls back to the smoothed velocity while the window is too short for a fit.
   */
  steadyTowardM(line: QuayLine, boatSide: LatLon, now: number): number | null {
    return toward(this.steady(now) ?? this.velocity(now), line, boatSide);
  }

  reset(): void {
    this.recent = [];
    this.last = null;
    this.filtered = null;
  }
}

function toward(velocity: Velocity | null, line: QuayLine, boatSide: LatLon): number | null {
  if (!velocity) return null;
  const { n } = quayFrame(line, boatSide);
  // n points from the quay to the boat, hence the minus: with the boat south of it, n is (0, -1),
  // and 0.5 m/s north gives +0.5.
  return -(velocity.east * n.x + velocity.north * n.y);
}
