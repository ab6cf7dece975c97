// Judges the water about the boat and along her course on the charted depth window.

/** Why the ground cannot be judged. */
export type GroundGap =
  | "no-chart"
  | "depth-loading"
  | "depth-failed"
  | "nodata"
  | "tide-pending"
  | "tide-failed"
  | "course-unknown"
  | "ahead-loading"
  | "ahead-failed";

export interface GroundFacts {
  /** Seconds until the alarm keel touches: 0 now, infinite when not within the horizon. */
  readonly touchSec: number;
  readonly bareTouchSec: number;
  readonly horizonSec: number;
  /** The water about the fix is surely deep enough. */
  readonly clear: boolean;
  /** Water under the bare keel at the shallowest point, metres, and its uncertainty. */
  readonly clearM?: number;
  readonly sigmaM?: number | null;
  /** It rests on reads that failed. */
  readonly failed?: true;
}

/** `failedSince`: wall ms since when the depths could not be read. */
export type GroundVerdict =
  | { readonly ground: GroundFacts; readonly groundGap?: never; readonly failedSince?: number }
  | {
      readonly ground?: never;
      readonly groundGap: GroundGap;
      readonly failedSince?: number;
      /** The boat floats where she is, whatever lies ahead. */
      readonly groundAfloatNow?: true;
    };
