// Hands each position of this device to everything on the page that uses it.
import type { DeviceFix } from "../../platform/browserPosition.ts";
import type { PositionOrigin } from "../../platform/positionRouter.ts";
import { type NamedStep, runSteps } from "../../run/namedSteps.ts";

export interface ReceivedFix extends DeviceFix {
  readonly origin: PositionOrigin;
  /** When the page received it, wall ms. */
  readonly receivedAt: number;
}

/** The steps run in the order in which the page joined them. */
export class FixIntake {
  readonly steps: NamedStep<ReceivedFix>[] = [];
  last: ReceivedFix | null = null;

  take(fix: DeviceFix, origin: PositionOrigin, receivedAt = Date.now()): void {
    const own = { ...fix, origin, receivedAt };
    this.last = own;
    runSteps("own fix", this.steps, own);
  }
}
