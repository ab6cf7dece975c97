// Seconds until a keel touches the bottom, along a course or anywhere within reach, as the boat runs and the tide falls.
import type { TideLevels } from "../tide/tideModel.ts";
import { alarmLookaheadDistanceM, alarmLookaheadTimeSec } from "./stopping.ts";

/** A keel's depth in metres, and the boat's way: metres per second, and the skipper's reaction time. */
interface KeelRun {
  readonly keelM: number;
  readonly speedMps: number;
  readonly reactionSec: number;
}

/** The levels that a touch is worked out with. */
type TideNow = Pick<TideLevels, "now" | "rate">;

/** The points about a fix, the fix itself first. Only the first `count` are set. */
export interface DiscCells {
  count: number;
  /** Metres from the fix. */
  readonly r: Float64Array;
  /** Depth below the datum, metres; not a number where there is none. */
  readonly depth: Float64Array;
  /** The depth's uncertainty, metres; not a number where there is none. */
  readonly sigma: Float64Array;
  /** 1 where the depth is missing because its read failed. */
  readonly failed: Uint8Array;
}

function validLevel(tide: TideNow): boolean {
  return Number.isFinite(tide.now) && Number.isFinite(tide.rate);
}

/**
 * Infinite when the keel does not touch before the boat can stop. Nothing when the tide is no number, or the depths run
 * out. `depthAt` answers the depth below the datum so many steps along: not a number where none is known, which is a
 * touch on arrival, and nothing where the depths end.
 */
export function keelTouchSec(
  depthAt: (steps: number) => number | undefined,
  stepM: number,
  tide: TideNow,
  { keelM, speedMps, reactionSec }: KeelRun,
): number | undefined {
  if (!validLevel(tide)) return undefined;
  const v = speedMps > 0 ? speedMps : 0;
  const fallMps = -tide.rate / 3600;
  const reachM = alarmLookaheadDistanceM(v, reactionSec);
  const horizonSec = alarmLookaheadTimeSec(v, reactionSec);
  for (let i = 0; i === 0 || i * stepM <= reachM; i++) {
    const alongM = i * stepM;
    const depth = depthAt(i);
    if (depth === undefined) return undefined;
    const arrivalSec = v > 0 ? alongM / v : 0;
    const under = depth + tide.now - fallMps * arrivalSec - keelM;
    if (!(under > 0)) return arrivalSec;
    if (fallMps <= 0) continue;
    const leaveSec = v > 0 ? Math.min(reachM, alongM + stepM) / v : horizonSec;
    const groundedSec = arrivalSec + under / fallMps;
    if (groundedSec <= leaveSec) return groundedSec;
  }
  return Number.POSITIVE_INFINITY;
}

/** The same for a boat whose direction nobody knows. A point may fall dry until the horizon. Nothing for a bad tide. */
export function keelTouchSecAnyHeading(
  cells: DiscCells,
  tide: TideNow,
  { keelM, speedMps, reactionSec }: KeelRun,
  withFailed = true,
): number | undefined {
  if (!validLevel(tide)) return undefined;
  const { count, r, depth, failed } = cells;
  const v = speedMps > 0 ? speedMps : 0;
  const fallMps = -tide.rate / 3600;
  const reachM = alarmLookaheadDistanceM(v, reactionSec);
  const horizonSec = alarmLookaheadTimeSec(v, reactionSec);
  let best = Number.POSITIVE_INFINITY;
  for (let i = 0; i < count; i++) {
    const distance = r[i] as number;
    const arrivalSec = v > 0 ? distance / v : 0;
    if (distance > reachM || arrivalSec >= best || (!withFailed && failed[i] === 1)) continue;
    const under = (depth[i] as number) + tide.now - fallMps * arrivalSec - keelM;
    if (!(under > 0)) {
      best = arrivalSec;
    } else if (fallMps > 0) {
      const groundedSec = arrivalSec + under / fallMps;
      if (groundedSec <= horizonSec && groundedSec < best) best = groundedSec;
    }
  }
  return best;
}
