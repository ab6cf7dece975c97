// Whether a followed route is over: she lies at its last waypoint.
import { distanceM, type LatLon } from "../../../src/geo.ts";

/** Bays are larger than waypoints. */
const THERE_M = 500;
/** Who moves no further in this time waits for nothing any more. */
const REST_M = 100;
const REST_MS = 600_000;

export interface LastLeg {
  /** Nothing for a route of one waypoint. */
  readonly from: LatLon | undefined;
  readonly to: LatLon;
}

export class RouteEnd {
  private rest: { readonly at: LatLon; readonly since: number } | null = null;
  /** Undefined until she was looked at: whoever follows a route while at anchor means to sail it. */
  private wasAnchored: boolean | undefined;

  /** `leg`: null while she is on an earlier one; `time`: of her position. */
  isReached(boat: LatLon & { readonly time: number }, leg: LastLeg | null, isAnchored: boolean): boolean {
    const anchors = isAnchored && this.wasAnchored === false;
    this.wasAnchored = isAnchored;
    const awayM = leg ? distanceM(boat, leg.to) : Number.POSITIVE_INFINITY;
    if (awayM > THERE_M || (leg?.from && distanceM(boat, leg.from) <= awayM)) {
      this.rest = null;
      return false;
    }
    if (!this.rest || distanceM(this.rest.at, boat) > REST_M) this.rest = { at: boat, since: boat.time };
    return anchors || boat.time - this.rest.since >= REST_MS;
  }
}
