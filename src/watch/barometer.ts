// Asks the host for the air pressure of this device's own barometer.
import type { StepClock } from "./context.ts";
import type { CoreRequest } from "./request.ts";

const EVERY_MS = 20_000;

export class Barometer {
  /** Null until the host has answered. */
  private present: boolean | null = null;
  private wanted = false;
  private nextM = 0;

  step({ m }: StepClock, wanted: boolean, requests: CoreRequest[]): void {
    this.wanted = wanted;
    if (!wanted || this.present === false || m < this.nextM) return;
    requests.push({ kind: "barometer", op: "read" });
    this.nextM = m + EVERY_MS;
  }

  /** A device that has none is not asked again. */
  answered(none: boolean): void {
    this.present = !none;
  }

  due(): number | null {
    return this.wanted && this.present !== false ? this.nextM : null;
  }
}
