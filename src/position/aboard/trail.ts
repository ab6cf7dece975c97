// The last minute of one source's positions, and how fast they moved.
import { distanceM, type LatLon } from "../../geo.ts";

interface TrailPoint extends LatLon {
  readonly t: number;
}

const TRAIL_MS = 60_000;
/** Over a shorter time the errors of two positions look like a speed. */
const TRAIL_MIN_MS = 20_000;

export class Trail {
  private points: TrailPoint[] = [];

  /** When the last position was observed. */
  get lastAt(): number | null {
    return this.points.at(-1)?.t ?? null;
  }

  add({ lat, lon }: LatLon, t: number): void {
    const last = this.lastAt;
    // A position from long before the last one means that the clock was set back.
    if (last !== null && Math.abs(t - last) > TRAIL_MS) this.points = [];
    else if (last !== null && t <= last) return;
    this.points.push({ lat, lon, t });
    while (this.points.length > 2 && t - (this.points[1]?.t ?? t) >= TRAIL_MS) this.points.shift();
  }

  clear(): void {
    this.points = [];
  }

  /** Metres per second from the first position to the last; null while they lie too near in time. */
  get speedMps(): number | null {
    const first = this.points[0];
    const last = this.points.at(-1);
    if (!first || !last || last.t - first.t < TRAIL_MIN_MS) return null;
    return distanceM(first, last) / ((last.t - first.t) / 1000);
  }
}
