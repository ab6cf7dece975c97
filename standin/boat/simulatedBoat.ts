// A boat in the sample waters. She swings at her anchor with wind and tide, and can be made to drag or to sail.
import { compassDeg, type LatLon, localDestination, metresFrom, offsetMetres, wrap360 } from "../../src/geo.ts";
import { clamp } from "../../src/numbers.ts";
import { predictLevel, tideRate } from "../../src/tide/harmonic/prediction.ts";
import { heightAt, OBJECTS } from "../data/area.ts";
import { constituentsAt } from "../data/tideGrid.ts";
import type { BoatState } from "./sentences.ts";

export interface BoatNow extends BoatState {
  readonly timeMs: number;
  /** From the surface to the ground. */
  readonly depthM: number;
  /** As the boat feels it: from the bow clockwise, and how fast. */
  readonly wind: { readonly angleDeg: number; readonly speedMps: number };
  readonly trueWind: { readonly fromDeg: number; readonly speedMps: number };
  readonly waterC: number;
  readonly pressureHpa: number;
}

export type Conduct =
  | { readonly is: "anchored" }
  /** The anchor goes with her. */
  | { readonly is: "dragging"; readonly speedMps: number }
  | { readonly is: "sailing"; readonly speedMps: number; readonly courseDeg: number }
  /** Stern first, until she has made so many metres; then she lies still. */
  | { readonly is: "backing"; readonly speedMps: number; readonly courseDeg: number; readonly leftM: number };

const STEP_MS = 1000;
/** A boat that nobody looked at for longer lies where she lay; every step in between would tell nothing. */
const UNSEEN_MAX_MS = 600_000;

const DRAUGHT_M = 1.8;
const RODE_M = 40;
/** How much of the way to where wind and stream want her she makes in a second. */
const FOLLOWS = 0.02;
/** How far she sails to and fro at anchor, and how long that takes. */
const YAW_DEG = 28;
const YAW_MS = 150_000;

/** The bay's mouth looks west: the flood sets in, and the ebb out. */
const FLOOD_DEG = 80;
/** The speed of the stream for each metre an hour that the water rises. */
const STREAM_MPS = 0.2;
/** Water pushes a hull so many times harder than air of the same speed. */
const WATER_PUSH = 600;

const wave = (timeMs: number, periodS: number) => Math.sin((timeMs / 1000 / periodS) * 2 * Math.PI);

/** Where the wind mostly comes from. */
const WIND_DEG = 240;

/** The wind over the ground: where it comes from, and its speed. */
function windAt(timeMs: number, mostlyDeg: number): { readonly fromDeg: number; readonly speedMps: number } {
  return {
    fromDeg: wrap360(mostlyDeg + 15 * wave(timeMs, 2900) + 6 * wave(timeMs, 97)),
    speedMps: 6 + 1.5 * wave(timeMs, 1300) + 0.8 * wave(timeMs, 41),
  };
}

type Vector = readonly [east: number, north: number];

function towards(directionDeg: number, length: number): Vector {
  const angle = (directionDeg * Math.PI) / 180;
  return [length * Math.sin(angle), length * Math.cos(angle)];
}

export class SimulatedBoat {
  private readonly tide = constituentsAt(OBJECTS.westBay.lon, OBJECTS.westBay.lat);
  private timeMs: number;
  private anchor: LatLon;
  private here: LatLon;
  private before: LatLon;
  /** Where she lies from her anchor. */
  private lies: Vector;
  private doing: Conduct = { is: "anchored" };
  private windDeg = WIND_DEG;

  constructor(timeMs: number, anchor: LatLon = OBJECTS.westBay) {
    this.timeMs = timeMs;
    this.anchor = { lat: anchor.lat, lon: anchor.lon };
    this.lies = this.pulledTo(timeMs);
    this.here = this.atAnchor();
    this.before = this.here;
  }

  get conduct(): Conduct {
    return this.doing;
  }

  /** Lets go the anchor where she is. */
  dropAnchor(): void {
    if (this.isUnderWay) {
      this.anchor = this.here;
      this.lies = [0, 0];
    }
    this.doing = { is: "anchored" };
  }

  /** Her anchor no longer holds. */
  drag(speedMps = 0.4): void {
    if (this.isUnderWay) this.dropAnchor();
    this.doing = { is: "dragging", speedMps };
  }

  sail(courseDeg: number, speedMps = 2.5): void {
    this.doing = { is: "sailing", speedMps, courseDeg: wrap360(courseDeg) };
  }

  /** She lies so far off a quay, her stern towards it, and backs up to it. Both are places of her antenna. */
  backTo(quay: LatLon, courseDeg: number, metres: number, speedMps = 0.8): void {
    this.here = localDestination(quay.lat, quay.lon, metres, wrap360(courseDeg + 180));
    this.before = this.here;
    this.doing = { is: "backing", speedMps, courseDeg: wrap360(courseDeg), leftM: metres };
  }

  private get isUnderWay(): boolean {
    return this.doing.is === "sailing" || this.doing.is === "backing";
  }

  /** The wind shifts, and mostly comes from there. */
  shiftWind(fromDeg: number): void {
    this.windDeg = fromDeg;
  }

  /** Lives on until then. Answers how she fares. */
  at(timeMs: number): BoatNow {
    const unseenMs = timeMs - this.timeMs;
    // A clock that was set back must not stop her until it has caught up.
    if (unseenMs > UNSEEN_MAX_MS || unseenMs < 0) this.timeMs = timeMs - STEP_MS;
    while (this.timeMs + STEP_MS <= timeMs) {
      this.timeMs += STEP_MS;
      this.step();
    }
    return this.now();
  }

  private step(): void {
    this.before = this.here;
    const { doing, anchor } = this;
    if (doing.is === "sailing") {
      const next = localDestination(this.here.lat, this.here.lon, doing.speedMps, doing.courseDeg);
      if (this.isAfloat(next)) this.here = next;
      return;
    }
    if (doing.is === "backing") {
      const metres = Math.min(doing.speedMps, doing.leftM);
      this.here = localDestination(this.here.lat, this.here.lon, metres, doing.courseDeg);
      this.doing = { ...doing, leftM: doing.leftM - metres };
      return;
    }
    const wanted = this.pulledTo(this.timeMs);
    this.lies = [
      this.lies[0] + (wanted[0] - this.lies[0]) * FOLLOWS,
      this.lies[1] + (wanted[1] - this.lies[1]) * FOLLOWS,
    ];
    if (doing.is === "dragging") {
      this.anchor = localDestination(anchor.lat, anchor.lon, doing.speedMps, compassDeg(...this.lies));
    }
    const next = this.atAnchor();
    if (this.isAfloat(next)) this.here = next;
    else this.anchor = anchor;
  }

  private now(): BoatNow {
    const { timeMs, here } = this;
    const made = metresFrom(this.before, here);
    const headingDeg = this.headingDeg();
    const { fromDeg, speedMps } = windAt(timeMs, this.windDeg);
    const air = towards(fromDeg + 180, speedMps);
    // What a moving boat feels.
    const felt: Vector = [air[0] - made[0], air[1] - made[1]];
    return {
      ...here,
      timeMs,
      headingDeg,
      courseDeg: compassDeg(...made),
      speedMps: Math.hypot(...made),
      depthM: this.depthAt(here),
      wind: { angleDeg: wrap360(compassDeg(...felt) + 180 - headingDeg), speedMps: Math.hypot(...felt) },
      trueWind: { fromDeg, speedMps },
      waterC: 16.4,
      pressureHpa: 1014 + 3 * wave(timeMs, 43_000),
    };
  }

  private headingDeg(): number {
    if (this.doing.is === "sailing") return this.doing.courseDeg;
    if (this.doing.is === "backing") return wrap360(this.doing.courseDeg + 180);
    // Her bow points to her anchor, and a little to the side that she is sailing to.
    const toAnchor = compassDeg(-this.lies[0], -this.lies[1]);
    return wrap360(toAnchor + 12 * Math.cos((this.timeMs / YAW_MS) * 2 * Math.PI));
  }

  /** Where wind and stream would have her lie from her anchor. */
  private pulledTo(timeMs: number): Vector {
    const { fromDeg, speedMps } = windAt(timeMs, this.windDeg);
    const streamMps = STREAM_MPS * tideRate(this.tide, timeMs);
    const wind = towards(fromDeg + 180, speedMps ** 2);
    const stream = towards(FLOOD_DEG, WATER_PUSH * streamMps * Math.abs(streamMps));
    const pull: Vector = [wind[0] + stream[0], wind[1] + stream[1]];
    const depthM = clamp(this.depthAt(this.anchor), 0, RODE_M);
    // A light pull leaves part of the chain on the ground.
    const taut = clamp(Math.hypot(...pull) / 60, 0.5, 1);
    const yawDeg = YAW_DEG * Math.sin((timeMs / YAW_MS) * 2 * Math.PI);
    return towards(compassDeg(...pull) + yawDeg, taut * Math.sqrt(RODE_M ** 2 - depthM ** 2));
  }

  private atAnchor(): LatLon {
    return offsetMetres(this.anchor, ...this.lies);
  }

  private depthAt({ lon, lat }: LatLon): number {
    return predictLevel(this.tide, this.timeMs) - heightAt(lon, lat);
  }

  private isAfloat(place: LatLon): boolean {
    return this.depthAt(place) > DRAUGHT_M;
  }
}
