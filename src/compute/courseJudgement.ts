// Judges the water about the boat and along her course on the charted depth window.
import { gridPointElevationAt } from "../chart/depthSample.ts";
import type { GridSampler } from "../chart/frame/plannedFrame.ts";
import { cellIndexAt, DEG, inGrid, type LatLon, lonLatToCell, metresPerDegLat, metresPerDegLon } from "../geo.ts";
import { finiteOrNull } from "../numbers.ts";
import { keelDraftM } from "../settings/boatParams.ts";
import type { TideLevels } from "../tide/tideModel.ts";
import { alarmKeel, type DepthParams } from "./depthAlarmSettings.ts";
import type { DepthWindow, DepthWindowData } from "./depthWindowFact.ts";
import { type DiscCells, keelTouchSec, keelTouchSecAnyHeading } from "./keelTouch.ts";
import { alarmLookaheadDistanceM, alarmLookaheadTimeSec } from "./stopping.ts";
import { depthBelowDatum } from "./tideDatum.ts";
import { discClearance, pointDisc, readFailedAt } from "./waterAbout.ts";

/** Why the ground cannot be judged. */
type GroundGap =
  | "no-chart"
  | "depth-loading"
  | "depth-failed"
  | "nodata"
  | "tide-pending"
  | "tide-failed"
  | "course-unknown"
  | "ahead-loading"
  | "ahead-failed";

interface GroundFacts {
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
  | {
      readonly ground: GroundFacts;
      readonly groundGap?: never;
      readonly failedSince?: number;
      readonly groundAfloatNow?: never;
    }
  | {
      readonly ground?: never;
      readonly groundGap: GroundGap;
      readonly failedSince?: number;
      /** The boat floats where she is, whatever lies ahead. */
      readonly groundAfloatNow?: true;
    };

/** The boat as the ground is judged for her. */
export interface JudgedFix extends LatLon {
  /** Metres per second; absent while the motion is not yet judged. */
  readonly sog?: number;
  /** Degrees true; absent without a heading. */
  readonly cog?: number;
  /** Metres. */
  readonly acc?: number;
}

type Course = Pick<DepthWindowData, "win" | "segs" | "aheadFailure">;

function elevation(
  { frame, mosaics }: GridSampler,
  { col, row }: { readonly col: number; readonly row: number },
): number {
  return gridPointElevationAt(frame, mosaics, col, row);
}

function sigmaAt({ grid, lowConf }: DepthWindow, lon: number, lat: number): number | null {
  return finiteOrNull(lowConf.sigma[cellIndexAt(grid, lon, lat)]);
}

const windowFailedSince = (win: DepthWindow): number => win.incompleteSince ?? win.builtAt;

function failedVerdict(facts: GroundFacts, failed: boolean, win: DepthWindow): GroundVerdict {
  return failed ? { ground: { ...facts, failed }, failedSince: windowFailedSince(win) } : { ground: facts };
}

function aheadGap(aheadFailure: number | null): GroundVerdict {
  return aheadFailure === null
    ? { groundGap: "ahead-loading" }
    : { groundGap: "ahead-failed", failedSince: aheadFailure };
}

/** The depth at the fix is below the datum, metres; not a number where there is none. */
export function judgeCourse(course: Course, fix: JudgedFix, boat: DepthParams, depthAtFix: number): GroundVerdict {
  const { win } = course;
  if (Number.isNaN(depthAtFix)) {
    return readFailedAt(win, fix.lon, fix.lat)
      ? { groundGap: "depth-failed", failedSince: windowFailedSince(win) }
      : { groundGap: "nodata" };
  }
  if (fix.sog === undefined) return judgeWithoutMotion(win, fix, boat, depthAtFix);
  if (fix.sog > 0 && fix.cog === undefined) return judgeAnyHeading(course, fix, fix.sog, boat, depthAtFix);
  return judgeAhead(course, fix, fix.cog === undefined ? 0 : fix.sog, boat, depthAtFix);
}

/** Only a keel on the bottom can be told. */
function judgeWithoutMotion(win: DepthWindow, fix: JudgedFix, boat: DepthParams, depthAtFix: number): GroundVerdict {
  const water = depthAtFix + win.tide.now;
  if (water > alarmKeel(boat)) return { groundGap: "course-unknown", groundAfloatNow: true };
  const touch = { touchSec: 0, horizonSec: alarmLookaheadTimeSec(0, boat.groundAlarmSec), clear: false };
  const clearM = water - keelDraftM(boat);
  if (clearM <= 0) return { ground: { ...touch, bareTouchSec: 0 } };
  const sigmaM = sigmaAt(win, fix.lon, fix.lat);
  return { ground: { ...touch, bareTouchSec: Number.POSITIVE_INFINITY, clearM, sigmaM } };
}

/** The boat moves, nobody knows where to: every direction is judged. */
function judgeAnyHeading(
  { win, aheadFailure }: Course,
  fix: JudgedFix,
  speedMps: number,
  boat: DepthParams,
  depthAtFix: number,
): GroundVerdict {
  const { tide } = win;
  const run = { speedMps, reactionSec: boat.groundAlarmSec };
  const draftM = keelDraftM(boat);
  const reachM = alarmLookaheadDistanceM(speedMps, boat.groundAlarmSec);
  const { cells, covered } = pointDisc(win, fix, reachM, boat.waterLevel, depthAtFix);
  const touchSec = keelTouchSecAnyHeading(cells, tide, { ...run, keelM: alarmKeel(boat) });
  const readTouchSec = keelTouchSecAnyHeading(cells, tide, { ...run, keelM: alarmKeel(boat) }, false);
  const bareTouchSec = keelTouchSecAnyHeading(cells, tide, { ...run, keelM: draftM });
  if (touchSec === undefined || readTouchSec === undefined || bareTouchSec === undefined) {
    return { groundGap: "tide-failed" };
  }
  const isFree = touchSec === Number.POSITIVE_INFINITY;
  if (isFree && !covered) return aheadGap(aheadFailure);

  const horizonSec = alarmLookaheadTimeSec(speedMps, boat.groundAlarmSec);
  const lowestM = lowestLevelM(tide, horizonSec);
  const room = isFree ? discClearance(win, fix, (fix.acc ?? 0) + reachM, clearDepthM(win, boat, lowestM)) : "no";
  const facts = { touchSec, bareTouchSec, horizonSec, clear: room === "clear" };
  const isFailed = touchSec < readTouchSec || room === "failure";
  if (!covered || bareTouchSec !== Number.POSITIVE_INFINITY) return failedVerdict(facts, isFailed, win);
  const shallowest = shallowestCell(cells);
  const clearM = (cells.depth[shallowest] as number) + lowestM - draftM;
  return failedVerdict({ ...facts, clearM, sigmaM: finiteOrNull(cells.sigma[shallowest]) }, isFailed, win);
}

/** The fix comes first, and has a depth. */
function shallowestCell({ count, depth }: DiscCells): number {
  let shallowest = 0;
  for (let i = 1; i < count; i++) {
    if ((depth[i] as number) < (depth[shallowest] as number)) shallowest = i;
  }
  return shallowest;
}

/** The boat lies still, or her course is known. */
function judgeAhead(
  course: Course,
  fix: JudgedFix,
  speedMps: number,
  boat: DepthParams,
  depthAtFix: number,
): GroundVerdict {
  const { win, aheadFailure } = course;
  const { tide } = win;
  const run = { speedMps, reactionSec: boat.groundAlarmSec };
  const draftM = keelDraftM(boat);
  const { stepM, depthAt, placeAt, endsInFailedRead } = courseLine(course, fix, boat, depthAtFix);
  const touchSec = keelTouchSec(depthAt, stepM, tide, { ...run, keelM: alarmKeel(boat) });
  if (touchSec === undefined) return aheadGap(aheadFailure);
  const isFree = touchSec === Number.POSITIVE_INFINITY;
  const isTouchFailed = !isFree && endsInFailedRead();
  // The bare keel is never deeper than the alarm keel.
  const bareSec = isFree ? touchSec : keelTouchSec(depthAt, stepM, tide, { ...run, keelM: draftM });

  const horizonSec = alarmLookaheadTimeSec(speedMps, boat.groundAlarmSec);
  const lowestM = lowestLevelM(tide, horizonSec);
  const room = isFree ? discClearance(win, fix, fix.acc ?? 0, clearDepthM(win, boat, lowestM)) : "no";
  const bareTouchSec = bareSec ?? Number.POSITIVE_INFINITY;
  const facts = { touchSec, bareTouchSec, horizonSec, clear: room === "clear" };
  const isFailed = isTouchFailed || room === "failure";
  if (bareSec !== Number.POSITIVE_INFINITY) return failedVerdict(facts, isFailed, win);

  const reachM = alarmLookaheadDistanceM(speedMps, boat.groundAlarmSec);
  let shallowest = 0;
  let shallowestM = depthAtFix;
  for (let i = 1; i * stepM <= reachM; i++) {
    const depth = depthAt(i);
    if (depth === undefined || !(depth < shallowestM)) continue;
    shallowest = i;
    shallowestM = depth;
  }
  const { lon, lat } = placeAt(shallowest);
  const clearM = shallowestM + lowestM - draftM;
  return failedVerdict({ ...facts, clearM, sigmaM: sigmaAt(win, lon, lat) }, isFailed, win);
}

/** The lowest water until the horizon. */
function lowestLevelM({ now, rate }: TideLevels, horizonSec: number): number {
  return now + (Math.min(0, rate) * horizonSec) / 3600;
}

/** What a cell of the window must be deeper than. The depth correction may have changed since it was built. */
function clearDepthM(win: DepthWindow, boat: DepthParams, lowestM: number): number {
  return alarmKeel(boat) - lowestM - (boat.waterLevel - win.offset);
}

/** The depths along the course in steps of half the finest cell, each read once. */
function courseLine({ win, segs }: Course, fix: JudgedFix, boat: DepthParams, depthAtFix: number) {
  const stepM = Math.min(win.grid.cellSize, ...segs.map(({ grid }) => grid.cellSize)) / 2;
  const heading = (fix.cog ?? 0) * DEG;
  const lonStep = (stepM * Math.sin(heading)) / metresPerDegLon(fix.lat);
  const latStep = (stepM * Math.cos(heading)) / metresPerDegLat(fix.lat);
  const depths = [depthAtFix];
  const placeAt = (steps: number): LatLon => ({ lon: fix.lon + steps * lonStep, lat: fix.lat + steps * latStep });

  const read = ({ lon, lat }: LatLon): number | undefined => {
    for (const { grid, sampler } of [win, ...segs]) {
      const cell = lonLatToCell(grid, lon, lat);
      if (!inGrid(grid, cell)) continue;
      return sampler ? depthBelowDatum(elevation(sampler, cell), win.tide, boat.waterLevel) : Number.NaN;
    }
    return undefined;
  };

  return {
    stepM,
    placeAt,
    /** Every step is asked for only after those before it. */
    depthAt(steps: number): number | undefined {
      const known = depths[steps];
      if (known !== undefined) return known;
      const depth = read(placeAt(steps));
      if (depth !== undefined) depths.push(depth);
      return depth;
    },
    /** Whether the last point read has no depth because its read failed. */
    endsInFailedRead(): boolean {
      const { lon, lat } = placeAt(depths.length - 1);
      return (
        Number.isNaN(depths.at(-1)) && inGrid(win.grid, lonLatToCell(win.grid, lon, lat)) && readFailedAt(win, lon, lat)
      );
    },
  };
}
