// How many milliseconds a worker spent in each stage of its work.
import type { StageMs } from "../../src/compute/computeMessages.ts";
import type { StageClock } from "../../src/compute/workSteps.ts";

export class StageTimes implements StageClock {
  private readonly stages = new Map<string, number>();

  now(): number {
    return performance.now();
  }

  add(stage: string, ms: number): void {
    this.stages.set(stage, (this.stages.get(stage) ?? 0) + ms);
  }

  reset(): void {
    this.stages.clear();
  }

  snapshot(): StageMs {
    return Object.fromEntries(this.stages);
  }
}

/** The worker's own. */
export const stageTimes = new StageTimes();
