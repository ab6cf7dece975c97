// Hands each position of this device to everything on the page that uses it.
import type { DeviceFix } from "../../platform/browserPosition.ts";
import type { PositionOrigin } from "../../platform/positionRouter.ts";

export interface OwnFix extends DeviceFix {
  readonly origin: PositionOrigin;
  /** When the page received it, wall ms. */
  readonly receivedAt: number;
}

/** One user of this device's positions. One that throws is named in the console; the others still run. */
export interface OwnFixStep {
  readonly name: string;
  run(fix: OwnFix): void;
}

/** The steps run in the order in which the page joined them. */
export class FixIntake {
  readonly steps: OwnFixStep[] = [];
  last: OwnFix | null = null;

  take(fix: DeviceFix, origin: PositionOrigin, receivedAt = Date.now()): void {
    const own = { ...fix, origin, receivedAt };
    this.last = own;
    for (const { name, run } of this.steps) {
      try {
        run(own);
      } catch (error) {
        console.error(`own fix, ${name}:`, error);
      }
    }
  }
}
