// The charted depths about the boat and ahead of her, as the depth window gives them to the alarms.
import type { GridSampler } from "../chart/frame/plannedFrame.ts";
import type { Bbox, MapGrid } from "../geo.ts";
import type { TideLevels, TideState, TideStatus } from "../tide/tideModel.ts";

export interface DepthWindow {
  readonly grid: MapGrid;
  readonly sampler: GridSampler;
  /** Depth below the datum for each cell, metres; NaN where there is none. */
  readonly depthCD: Float32Array;
  /** 1 where the depth comes from data. */
  readonly known: Uint8Array;
  /** The chart depth correction that the window was built with, metres. */
  readonly offset: number;
  /** Restated in place by the alarms, on the window's own datum. */
  tide: TideLevels;
  readonly lowConf: { readonly sigma: Float32Array };
  readonly failedAreas: readonly Bbox[];
  readonly builtAt: number;
  /** Since when, wall ms, the window has lacked a part whose read failed. */
  readonly incompleteSince: number | null;
}

/** One grid of the strip ahead. The sampler is null where the layer holds no data. */
export interface StripSegment {
  readonly grid: MapGrid;
  readonly sampler: GridSampler | null;
}

export interface DepthWindowData {
  readonly win: DepthWindow;
  /** In order along the course. */
  readonly segs: readonly StripSegment[];
  readonly seen: unknown;
  /** Since when, wall ms, the strip ahead has failed or been late. */
  readonly aheadFailure: number | null;
  /** Set in place by the alarms. */
  tideStatus: TideStatus;
}

/** The same object until it changes. */
export interface DepthWindowFact {
  readonly id: string;
  readonly data: DepthWindowData | null;
  /** Since when, wall ms, the window could not be read. */
  readonly failedSince?: number;
  /** The fix lies outside the chart. */
  readonly noChart?: true;
  readonly builtAt?: number;
}

/** What the window is to be read for. */
export interface DepthNeed {
  readonly fix: {
    readonly lon: number;
    readonly lat: number;
    /** Metres per second. */
    readonly speed: number | null;
    /** Degrees true. */
    readonly heading: number | null;
  };
  readonly tide: TideState;
  readonly offset: number;
  readonly groundAlarmSec: number;
}
