// Where a boat is between two of her positions: she goes on as she went, and a new position never makes her jump a little.
import { distanceM, type LatLon, offsetMetres, wrapLon } from "../../../src/geo.ts";
import { FRESHNESS_MS } from "../../../src/time/freshness.ts";

/** Metres per second east and north. */
interface Velocity {
  readonly ve: number;
  readonly vn: number;
}

interface Fix extends LatLon {
  readonly time: number;
}

/** A slower boat is where her position says: a page at rest draws nothing, and would have to for this alone. */
const UNDER_WAY_MPS = 0.25;
/** Farther from where she was shown she is shown at once where she is. */
const JUMP_M = 25;
/** Half of a difference is gone after so long. */
const HALF_MS = 250;
/** Nobody looked for longer than this: there is nothing to keep steady. */
const UNSEEN_MS = 2000;

export class BoatAhead {
  private shown: (LatLon & { readonly at: number }) | null = null;

  at(now: number, fix: Fix, velocity: Velocity): LatLon {
    const { ve, vn } = velocity;
    const aheadS = Math.min(Math.max(0, now - fix.time), FRESHNESS_MS.position) / 1000;
    const expected = offsetMetres(fix, ve * aheadS, vn * aheadS);
    const isUnderWay = Math.hypot(ve, vn) > UNDER_WAY_MPS;
    const place = isUnderWay ? this.steadied(now, expected, velocity) : expected;
    const { lat, lon } = place;
    this.shown = { lat, lon: wrapLon(lon), at: now };
    return { lat, lon: wrapLon(lon) };
  }

  reset(): void {
    this.shown = null;
  }

  private steadied(now: number, expected: LatLon, { ve, vn }: Velocity): LatLon {
    const { shown } = this;
    const sinceMs = shown ? now - shown.at : Number.POSITIVE_INFINITY;
    if (!shown || sinceMs < 0 || sinceMs > UNSEEN_MS) return expected;
    const carried = offsetMetres(shown, (ve * sinceMs) / 1000, (vn * sinceMs) / 1000);
    if (distanceM(carried, expected) > JUMP_M) return expected;
    const left = 0.5 ** (sinceMs / HALF_MS);
    return {
      lat: expected.lat + left * (carried.lat - expected.lat),
      lon: expected.lon + left * wrapLon(carried.lon - expected.lon),
    };
  }
}
