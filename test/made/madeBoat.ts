// A boat that swings at her anchor or makes way, and the sentences of the instruments aboard.
import { type LatLon, localDestination, wrap360 } from "../../src/geo.ts";
import type { BoatState } from "../../standin/boat/sentences.ts";

export { aisSentences, type BoatState, busSentences, gpsSentences, sentence } from "../../standin/boat/sentences.ts";

/** Half the angle through which she yaws at anchor, and how long one swing to and fro takes. */
const YAW_DEG = 35;
const SWING_MS = 150_000;

export class MadeBoat {
  /** Where she lay, or began to move, at `since`. */
  private from: LatLon;
  private since = 0;
  private speedMps = 0;
  private courseDeg = 0;
  /** Where her bow points on average: into the wind at anchor, ahead under way. */
  private bowDeg = 0;
  private readonly swingRadiusM: number;

  /** `anchor` is where she lies at first; without a swinging radius she lies at a quay. */
  constructor(anchor: LatLon, swingRadiusM = 25) {
    this.from = anchor;
    this.swingRadiusM = swingRadiusM;
  }

  /** From that time on she makes way; one that swings drags her anchor, her bow still to the wind. */
  sail(at: number, speedMps: number, courseDeg: number): void {
    this.from = this.centre(at);
    this.since = at;
    this.speedMps = speedMps;
    this.courseDeg = courseDeg;
    if (this.swingRadiusM === 0) this.bowDeg = courseDeg;
  }

  /** From that time on she lies where she is. */
  stop(at: number): void {
    this.sail(at, 0, this.courseDeg);
  }

  /** Her true state; times are milliseconds on any one clock. */
  at(time: number): BoatState {
    const here = this.swung(time);
    const before = this.swung(time - 1_000);
    const east = (here.lon - before.lon) * Math.cos((here.lat * Math.PI) / 180);
    const north = here.lat - before.lat;
    return {
      lat: here.lat,
      lon: here.lon,
      headingDeg: this.headingAt(time),
      courseDeg: wrap360((Math.atan2(east, north) * 180) / Math.PI),
      speedMps: Math.hypot(east, north) * 111_195,
    };
  }

  private headingAt(time: number): number {
    return wrap360(this.bowDeg + YAW_DEG * Math.sin((time / SWING_MS) * 2 * Math.PI));
  }

  private centre(time: number): LatLon {
    const distanceM = (this.speedMps * (time - this.since)) / 1_000;
    return localDestination(this.from.lat, this.from.lon, distanceM, this.courseDeg);
  }

  /** She lies downwind of her anchor, her bow towards it. */
  private swung(time: number): LatLon {
    const { lat, lon } = this.centre(time);
    return localDestination(lat, lon, this.swingRadiusM, this.headingAt(time) + 180);
  }
}
