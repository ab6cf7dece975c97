// Whether a boat's course leads anywhere: one that swings at anchor has a course too, and no watch need be set.
import { distanceM, type LatLon } from "../../../src/geo.ts";

/** Slower, she may only swing. */
export const MAKES_WAY_MPS = 0.8;
/** Wider than most swing, and come by in this time at half a knot. */
const SWING_M = 100;
const SWING_MS = 400_000;

export class MadeWay {
  private from: LatLon | null = null;
  /** When she last came out of the reach of a swing. */
  private leftMs = Number.NEGATIVE_INFINITY;

  /** Takes where she is now, and answers whether she stays in the reach of a swing. */
  isLying(at: LatLon, sogMps: number, nowMs: number): boolean {
    if (!this.from || distanceM(this.from, at) > SWING_M) {
      if (this.from) this.leftMs = nowMs;
      this.from = { lat: at.lat, lon: at.lon };
    }
    return sogMps < MAKES_WAY_MPS && nowMs - this.leftMs >= SWING_MS;
  }
}
