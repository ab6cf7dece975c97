// How well every GPS aboard receives: one under a deck tells nothing, one that hangs repeats itself.
import { localDestination } from "../../src/geo.ts";
import type { BoatState, MadeBoat } from "../made/madeBoat.ts";
import type { MadeClock } from "../made/madeClock.ts";

export type ReceptionKind = "good" | "stuck" | "leapt" | "none";

/** Nobody drags so far while a device is off, not even for the day by which its clock may be set meanwhile. */
const LEAP_M = 1_500_000;

export class Reception {
  /** Of the boat's receivers. */
  kind: ReceptionKind = "good";
  /** This device's own GPS does no better. */
  private isOwnToo = false;
  sinceM = 0;
  /** Whose GPS speaks in place of the boat's own from an address that nobody knows. */
  newAddress: "hers" | "a friend's" | null = null;
  private last: BoatState;
  private readonly clock: MadeClock;
  private readonly boat: MadeBoat;

  constructor(clock: MadeClock, boat: MadeBoat) {
    this.clock = clock;
    this.boat = boat;
    this.last = boat.at(clock.m);
  }

  become(kind: ReceptionKind, isOwnToo: boolean): void {
    this.kind = kind;
    this.isOwnToo = isOwnToo;
    this.sinceM = this.clock.m;
    this.last = this.boat.at(this.clock.m);
  }

  get ownKind(): ReceptionKind {
    return this.isOwnToo ? this.kind : "good";
  }

  /** What the boat's receivers tell: where she is, where she was when they got stuck, a place miles away, or nothing. */
  seen(): BoatState | null {
    return this.by(this.kind);
  }

  /** What this device's own GPS tells. */
  ownSeen(): BoatState | null {
    return this.by(this.ownKind);
  }

  private by(kind: ReceptionKind): BoatState | null {
    if (kind === "none") return null;
    if (kind === "stuck") return this.last;
    const here = this.boat.at(this.clock.m);
    return kind === "good" ? here : { ...here, ...localDestination(here.lat, here.lon, LEAP_M, 0) };
  }
}
