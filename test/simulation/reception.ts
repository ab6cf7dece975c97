// How well every GPS aboard receives: one under a deck tells nothing, one that hangs repeats itself.
import type { BoatState, MadeBoat } from "../made/madeBoat.ts";
import type { MadeClock } from "../made/madeClock.ts";

export type ReceptionKind = "good" | "stuck" | "none";

export class Reception {
  kind: ReceptionKind = "good";
  private last: BoatState;
  private readonly clock: MadeClock;
  private readonly boat: MadeBoat;

  constructor(clock: MadeClock, boat: MadeBoat) {
    this.clock = clock;
    this.boat = boat;
    this.last = boat.at(clock.m);
  }

  become(kind: ReceptionKind): void {
    this.kind = kind;
    this.last = this.boat.at(this.clock.m);
  }

  /** What a receiver tells: where the boat is, where she was when it got stuck, or nothing. */
  seen(): BoatState | null {
    if (this.kind === "none") return null;
    return this.kind === "stuck" ? this.last : this.boat.at(this.clock.m);
  }
}
