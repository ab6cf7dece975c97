// Hands each new position of the boat's own GPS to everything on the page that uses it.
import { type BoatGpsFix, boatGpsFix } from "../../../src/position/boatGpsFix.ts";
import { FRESHNESS_MS } from "../../../src/time/freshness.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { type NamedStep, runSteps } from "../../run/namedSteps.ts";

export class BoatFixIntake {
  readonly steps: NamedStep<BoatGpsFix>[] = [];
  last: BoatGpsFix | null = null;

  /** To be called with each new watch state: an observation is handed on once. */
  take(state: WatchState, now = Date.now()): void {
    const fix = state.instruments ? boatGpsFix(state.instruments, now, FRESHNESS_MS.position) : null;
    if (!fix || (this.last && observed(fix) <= observed(this.last) && fix.deviceId === this.last.deviceId)) return;
    this.last = fix;
    runSteps("boat fix", this.steps, fix);
  }
}

const observed = ({ observedAt, time }: BoatGpsFix): number => observedAt ?? time;
