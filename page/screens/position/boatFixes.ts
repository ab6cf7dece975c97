// Hands each new position of the boat's own GPS to everything on the page that uses it.
import { type BoatGpsFix, boatGpsFix } from "../../../src/ops/boatGpsFix.ts";
import { FRESHNESS_MS } from "../../../src/time/freshness.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";

export interface BoatFixStep {
  readonly name: string;
  run(fix: BoatGpsFix): void;
}

export class BoatFixIntake {
  readonly steps: BoatFixStep[] = [];
  last: BoatGpsFix | null = null;

  /** To be called with each new watch state: an observation is handed on once. */
  take(state: WatchState, now = Date.now()): void {
    const fix = state.instruments ? boatGpsFix(state.instruments, now, FRESHNESS_MS.position) : null;
    if (!fix || (this.last && observed(fix) <= observed(this.last) && fix.deviceId === this.last.deviceId)) return;
    this.last = fix;
    for (const { name, run } of this.steps) {
      try {
        run(fix);
      } catch (error) {
        console.error(`boat fix, ${name}:`, error);
      }
    }
  }
}

const observed = ({ observedAt, time }: BoatGpsFix): number => observedAt ?? time;
