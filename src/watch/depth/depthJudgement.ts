// One judgement, as both depth judges give it to their alarm.
import type { DepthTouch } from "../../ops/depthTouch.ts";
import type { ShallowFacts } from "../../ops/shallowBurst.ts";

export interface DepthJudgement {
  /** The water is surely deep enough: the alarm may arm. */
  readonly clear: boolean;
  /** Seconds until the bare keel is on the bottom; 0 or less when she is aground. */
  readonly ashoreSec: number;
  readonly bareNow: boolean;
  readonly shallow: ShallowFacts;
  readonly touch: DepthTouch;
}
