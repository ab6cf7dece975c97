// One judgement, as both depth judges give it to their alarm.
import { gridPointElevationAt } from "../../chart/depthSample.ts";
import { type GroundVerdict, type JudgedFix, judgeCourse } from "../../compute/courseJudgement.ts";
import type { DepthParams } from "../../compute/depthAlarmSettings.ts";
import type { DepthWindowFact } from "../../compute/depthWindowFact.ts";
import { type DepthSounding, sounderAlarmJudgement, sounderMarginNowM } from "../../compute/sounderAlarm.ts";
import { depthBelowDatum } from "../../compute/tideDatum.ts";
import { inGrid, lonLatToCell } from "../../geo.ts";
import type { TideStatus } from "../../tide/tideModel.ts";
import type { DepthTouch } from "./depthTouch.ts";
import type { ShallowFacts } from "./shallowBurst.ts";

export interface DepthJudgement {
  /** The water is surely deep enough: the alarm may arm. */
  readonly clear: boolean;
  /** Seconds until the bare keel is on the bottom; 0 or less when she is aground. */
  readonly ashoreSec: number;
  readonly bareNow: boolean;
  readonly shallow: ShallowFacts;
  readonly touch: DepthTouch;
}

const TIDE_GAPS = { pending: "tide-pending", failed: "tide-failed" } as const;

function tideGap(status: TideStatus | null): GroundVerdict | null {
  return status === "pending" || status === "failed" ? { groundGap: TIDE_GAPS[status] } : null;
}

/** What the charted depths say of the boat and her course, or why they say nothing. */
export function groundingVerdict(
  fact: DepthWindowFact | null,
  fix: JudgedFix | null,
  boat: DepthParams,
  tideStatus: TideStatus | null,
): GroundVerdict {
  if (!fix) return { groundGap: "depth-loading" };
  if (fact?.noChart) return { groundGap: "no-chart" };
  if (!fact?.data) {
    const failedSince = fact?.failedSince;
    return (
      tideGap(tideStatus) ??
      (failedSince === undefined ? { groundGap: "depth-loading" } : { groundGap: "depth-failed", failedSince })
    );
  }
  const { win, tideStatus: windowTide } = fact.data;
  const gap = tideGap(windowTide);
  if (gap) return gap;
  const cell = lonLatToCell(win.grid, fix.lon, fix.lat);
  if (!inGrid(win.grid, cell)) return { groundGap: "depth-loading" };
  const { frame, mosaics } = win.sampler;
  const elevationM = gridPointElevationAt(frame, mosaics, cell.col, cell.row);
  return judgeCourse(fact.data, fix, boat, depthBelowDatum(elevationM, win.tide, boat.waterLevel));
}

/** `at`: the monotonic time that the verdict stands for. */
export function groundResult({ ground }: GroundVerdict, at: number): DepthJudgement | null {
  if (!ground) return null;
  const { clear, touchSec, bareTouchSec, horizonSec, clearM = Number.NaN, sigmaM = null } = ground;
  return {
    clear,
    ashoreSec: bareTouchSec,
    bareNow: bareTouchSec <= 0,
    shallow: { shallow: bareTouchSec === Number.POSITIVE_INFINITY && clearM > 0, clearM, sigmaM },
    touch: { sec: touchSec, bareSec: bareTouchSec, horizonSec, at, afloat: false },
  };
}

/** Without a result `afloatNow` tells whether the boat has the water she wants where she is. */
export function judgeSounderSample(
  sounding: DepthSounding | null,
  speedMps: number | null,
  boat: DepthParams,
  at: number,
): { readonly result: DepthJudgement | null; readonly afloatNow: boolean } {
  if (!sounding || sounding.noBottom) return { result: null, afloatNow: false };
  const judged = sounderAlarmJudgement(sounding, boat, speedMps, boat.groundAlarmSec);
  if (!judged) return { result: null, afloatNow: sounderMarginNowM(sounding, boat) > 0 };
  const { clear, touchSec, bareTouchSec, bareNow, horizonSec, aheadClearM } = judged;
  const isShallow = !bareNow && bareTouchSec === Number.POSITIVE_INFINITY && aheadClearM > 0;
  return {
    result: {
      clear,
      ashoreSec: bareNow ? 0 : Number.POSITIVE_INFINITY,
      bareNow,
      shallow: { shallow: isShallow, clearM: aheadClearM, sigmaM: null },
      touch: { sec: touchSec, bareSec: bareTouchSec, horizonSec, at, afloat: false },
    },
    afloatNow: false,
  };
}
