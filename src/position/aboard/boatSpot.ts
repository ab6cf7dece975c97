// Where the boat is, or where she rests: out of every source that may be her.
import { distanceM } from "../../geo.ts";
import { MOVING_MPS } from "../quietFix.ts";
import {
  type AboardStep,
  accuracyOf,
  atBoatSpot,
  BOAT_GPS,
  groundUnder,
  type OwnPlace,
  type PositionSourceFix,
  SELF,
  SLOP_M,
} from "./aboardStep.ts";
import type { SteppedSpot } from "./crewAboard.ts";
import type { Ground } from "./groundAround.ts";
import { Trail } from "./trail.ts";

export interface Spot extends SteppedSpot {
  readonly acc: number;
  /** The source's id, "tap" for where this device was at a tap, or "anchor". */
  readonly from: string;
}

/** What speaks for this device being the boat. */
export interface OwnClaim {
  readonly fix: OwnPlace | null;
  /** It is aboard, and nothing shows it on land. */
  readonly mayBeBoat: boolean;
  /** It hears the boat's instruments, or the user said that it is aboard. */
  readonly evidence: boolean;
  /** Null where nobody knows the ground. */
  readonly overWater: boolean | null;
  readonly moving: boolean;
}

/** Chart errors near the shore. */
export const COAST_ERROR_M = 40;
const STEPPED_OFF_ACC_M = 10;

export class BoatSpot {
  spot: Spot | null;
  /** The place of a stopped boat. Only evident positions move it, so that a phone on the quay does not. */
  rest: Spot | null;
  /** A source tells the boat's position in this step. */
  live = false;
  pickFrom: string | null = null;
  /** The ids of the sources that may be the boat in this step. */
  eligible: readonly string[] = [];
  grounds: Readonly<Record<string, Ground | null>> = {};
  private readonly trail = new Trail();
  private trailFrom = "";

  constructor(spot: Spot | null = null, rest: Spot | null = null) {
    this.spot = spot;
    this.rest = rest;
  }

  /** The boat is stopped there. */
  restAt(spot: Spot): void {
    this.spot = spot;
    this.rest = spot;
  }

  forget(): void {
    this.spot = null;
    this.rest = null;
  }

  take(step: AboardStep, own: OwnClaim): void {
    this.followSteppedOff(step);
    const { anchor, loa } = step;
    const resting = this.spot?.stopped ? (this.rest ?? this.spot) : null;
    const atRest = (c: PositionSourceFix) => resting !== null && atBoatSpot(c, resting, loa);
    const atBoat = (c: PositionSourceFix) =>
      !resting || atRest(c) || (anchor !== null && distanceM(c, anchor) <= anchor.radiusM + accuracyOf(c) + SLOP_M);
    const evident = (c: PositionSourceFix) =>
      c.id === BOAT_GPS ||
      c.id === anchor?.judges ||
      (c.id === SELF ? own.evidence || own.overWater !== false : groundUnder(step, c, SLOP_M) === "water");

    const candidates = step.others.filter(
      (c) => c.id === BOAT_GPS || (groundUnder(step, c, COAST_ERROR_M) !== "land" && (evident(c) || atBoat(c))),
    );
    const ownJudged = anchor?.judges === SELF;
    // Where the ground is unknown, this device may as well be on the quay while another source lies at the berth.
    const ownHeld = own.overWater === null && !own.evidence && !ownJudged && candidates.some(atRest);
    const movesBoat = (c: PositionSourceFix) => evident(c) && !(c.id === SELF && ownHeld);

    if (own.fix && own.mayBeBoat) {
      const self = { id: SELF, ...own.fix };
      if (atBoat(self) || (movesBoat(self) && own.moving) || own.evidence || ownJudged) candidates.push(self);
    }
    this.eligible = candidates.map((c) => c.id);
    this.grounds = groundsOf(step);

    const pick = this.pick(candidates);
    this.live = pick !== null;
    this.pickFrom = pick?.id ?? null;
    if (pick) this.follow(pick, movesBoat(pick), anchor !== null);
    else if (!this.spot && anchor) {
      this.restAt({ lat: anchor.lat, lon: anchor.lon, at: step.t, acc: 0, stopped: true, from: "anchor" });
    }
  }

  /** A crew device that went ashore tells where it left the boat. */
  private followSteppedOff(step: AboardStep): void {
    for (const { id, spot } of step.steppedOff) {
      if (!spot || (this.spot && this.spot.from !== id && this.spot.at >= spot.at)) continue;
      this.spot = { ...spot, acc: STEPPED_OFF_ACC_M, from: id };
      this.rest = spot.stopped ? this.spot : null;
    }
  }

  /** The boat's own GPS; else the one nearest to where she was; else the best placed to know, and the newest. */
  private pick(candidates: readonly PositionSourceFix[]): PositionSourceFix | null {
    const boatGps = candidates.find((c) => c.id === BOAT_GPS);
    if (boatGps) return boatGps;
    const { spot } = this;
    const rank = (c: PositionSourceFix) => (c.id === SELF ? 1 : c.judged ? 0 : 2);
    const order = spot
      ? (a: PositionSourceFix, b: PositionSourceFix) => distanceM(a, spot) - distanceM(b, spot)
      : (a: PositionSourceFix, b: PositionSourceFix) => rank(a) - rank(b) || b.time - a.time;
    return candidates.toSorted(order)[0] ?? null;
  }

  private follow(pick: PositionSourceFix, moves: boolean, anchored: boolean): void {
    if (pick.id !== this.trailFrom) this.trail.clear();
    this.trailFrom = pick.id;
    this.trail.add(pick, pick.time);
    const speed = this.trail.speedMps;
    let stopped = this.spot?.stopped ?? false;
    if (speed !== null && speed < MOVING_MPS) stopped = true;
    else if (speed !== null && moves) stopped = false;
    stopped ||= anchored;

    const { lat, lon, time: at, id: from } = pick;
    const next: Spot = { lat, lon, at, acc: accuracyOf(pick), stopped, from };
    if (!stopped) {
      this.spot = next;
      this.rest = null;
    } else if (moves || !this.rest) this.restAt(next);
    else this.spot = { ...this.rest, at };
  }
}

/** For the page: the ground near each source, whatever its accuracy. */
function groundsOf({ own, others, ground }: AboardStep): Record<string, Ground | null> {
  const places = own ? [{ id: SELF, lat: own.lat, lon: own.lon }, ...others] : others;
  return Object.fromEntries(places.map(({ id, lat, lon }) => [id, ground(lat, lon, COAST_ERROR_M)]));
}
