// Whether a boat's course leads anywhere: one that swings at anchor has a course too, and no watch need be set.
import { distanceM, type LatLon } from "../../../src/geo.ts";

/** Slower, she may only swing. */
export const MAKES_WAY_MPS = 0.8;
/** Wider than most swing. */
const SWING_M = 100;
/** Before she has sailed so far, nobody can tell a swing from a drift. */
const LEAST_M = 25;
/** Who drifts, or beats in a light wind, gets on by more of what she sails. */
const MADE_GOOD = 0.5;

export class MadeWay {
  /** Where she last came out of the reach of a swing. */
  private from: LatLon | null = null;
  /** Where she was slow first since, and how far she has sailed from there. */
  private slowFrom: LatLon | null = null;
  private sailedM = Number.POSITIVE_INFINITY;
  private lastMs = 0;

  /** Takes where she is now, and answers whether she stays in the reach of a swing. */
  isLying(at: LatLon, sogMps: number, nowMs: number): boolean {
    const here = { lat: at.lat, lon: at.lon };
    const passedMs = Math.max(0, nowMs - this.lastMs);
    this.lastMs = nowMs;
    if (!this.from) this.from = this.slowFrom = here;
    else if (distanceM(this.from, here) > SWING_M) {
      this.from = here;
      this.slowFrom = null;
    }
    if (sogMps >= MAKES_WAY_MPS) return false;
    if (this.slowFrom) this.sailedM += (sogMps * passedMs) / 1000;
    else {
      this.slowFrom = here;
      this.sailedM = 0;
    }
    return this.sailedM >= LEAST_M && distanceM(this.slowFrom, here) < MADE_GOOD * this.sailedM;
  }
}
