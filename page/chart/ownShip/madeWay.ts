// Whether a boat's course leads anywhere: one that swings at anchor has a course too, and no watch need be set.
import { distanceM, type LatLon } from "../../../src/geo.ts";

/** Slower, she may only swing. */
export const MAKES_WAY_MPS = 0.8;
/** Wider than most swing, and come by in this time at half a knot. */
const SWING_M = 100;
const SWING_MS = 400_000;
/** Who drifts does not come back so far. A boat that has just dropped her anchor falls back from it. */
const BACK_M = 20;

export class MadeWay {
  private from: LatLon | null = null;
  /** Where that was before, so that the way back from `from` leads nearer to it. */
  private before: LatLon | null = null;
  /** When she last came out of the reach of a swing. */
  private leftMs = Number.NEGATIVE_INFINITY;
  /** The farthest that she has been from `before` since. */
  private farM = 0;
  private isBack = false;

  /** Takes where she is now, and answers whether she stays in the reach of a swing. */
  isLying(at: LatLon, sogMps: number, nowMs: number): boolean {
    if (!this.from || distanceM(this.from, at) > SWING_M) {
      if (this.from) this.leftMs = nowMs;
      this.before = this.from;
      this.from = { lat: at.lat, lon: at.lon };
      this.farM = 0;
      this.isBack = false;
    }
    const awayM = this.before ? distanceM(this.before, at) : 0;
    this.farM = Math.max(this.farM, awayM);
    this.isBack ||= this.farM - awayM > BACK_M;
    return sogMps < MAKES_WAY_MPS && (this.isBack || nowMs - this.leftMs >= SWING_MS);
  }
}
