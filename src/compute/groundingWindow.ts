// Judges the water about the boat and along her course on the charted depth window.
import { gridPointElevationAt } from "../chart/depthSample.ts";
import type { GridSampler } from "../chart/frame/plannedFrame.ts";
import { keelDraftM } from "../config.ts";
import {
  cellIndexAt,
  DEG,
  type LatLon,
  lat2mercY,
  lonLatToCell,
  type MapGrid,
  mercY2lat,
  metresPerDegLat,
  metresPerDegLon,
  seesAt,
} from "../geo.ts";
import { finiteOrNull } from "../numbers.ts";
import type { TideLevels } from "../tide/tideModel.ts";
import { alarmKeel, type DepthParams } from "./depthAlarmSettings.ts";
import type { DepthWindow, DepthWindowData } from "./depthWindowFact.ts";
import { type DiscCells, keelTouchSec, keelTouchSecAnyHeading } from "./keelTouch.ts";
import { alarmLookaheadDistanceM, alarmLookaheadTimeSec } from "./stopping.ts";
import { depthBelowDatum } from "./tideDatum.ts";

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

interface GridCell {
  readonly col: number;
  readonly row: number;
}

export function inGrid({ width, height }: MapGrid, { col, row }: GridCell): boolean {
  return col >= 0 && row >= 0 && col < width && row < height;
}

function elevation({ frame, mosaics }: GridSampler, { col, row }: GridCell): number {
  return gridPointElevationAt(frame, mosaics, col, row);
}

function readFailedAt(win: DepthWindow, lon: number, lat: number): boolean {
  return seesAt(win.failedAreas, lon, lat);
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

/** The points about the fix in steps of half a cell, row by row from the south, then those on the rim. */
export function pointDisc(
  win: DepthWindow,
  fix: LatLon,
  radiusM: number,
  correctionM: number,
  depthAtFix: number,
): { readonly cells: DiscCells; readonly covered: boolean } {
  const { grid, sampler, lowConf, tide } = win;
  const stepM = grid.cellSize / 2;
  const lonPerM = 1 / metresPerDegLon(fix.lat);
  const latPerM = 1 / metresPerDegLat(fix.lat);
  const steps = Math.floor(radiusM / stepM);
  // A wild speed gives a disc of any size: only its part inside the grid is walked.
  const columns = stepsInGrid(steps, grid.width, (i) => lonLatToCell(grid, fix.lon + i * stepM * lonPerM, fix.lat).col);
  const rows = stepsInGrid(steps, grid.height, (j) => lonLatToCell(grid, fix.lon, fix.lat + j * stepM * latPerM).row);
  const isRimNear = radiusM <= Math.hypot(grid.width, grid.height) * grid.cellSize;
  const rim = isRimNear ? Math.max(8, Math.ceil((2 * Math.PI * radiusM) / stepM)) : 0;
  let covered = isRimNear && columns.whole && rows.whole;

  const size = 1 + columns.at.length * rows.at.length + rim;
  const cells: DiscCells = {
    count: 0,
    r: new Float64Array(size),
    depth: new Float64Array(size),
    sigma: new Float64Array(size),
    failed: new Uint8Array(size),
  };
  const put = (r: number, depth: number, col: number, row: number, failed: boolean) => {
    const k = cells.count++;
    cells.r[k] = r;
    cells.depth[k] = depth;
    cells.sigma[k] = lowConf.sigma[Math.floor(row) * grid.width + Math.floor(col)] ?? Number.NaN;
    cells.failed[k] = failed ? 1 : 0;
  };
  const read = (r: number, col: number, row: number, east: number, north: number) => {
    const depth = depthBelowDatum(gridPointElevationAt(sampler.frame, sampler.mosaics, col, row), tide, correctionM);
    const isFailed = Number.isNaN(depth) && readFailedAt(win, fix.lon + east * lonPerM, fix.lat + north * latPerM);
    put(r, depth, col, row, isFailed);
  };

  const centre = lonLatToCell(grid, fix.lon, fix.lat);
  put(0, depthAtFix, centre.col, centre.row, false);
  for (let y = 0; y < rows.at.length; y++) {
    const j = rows.from + y;
    for (let x = 0; x < columns.at.length; x++) {
      const i = columns.from + x;
      const r = Math.sqrt(i * i + j * j) * stepM;
      if (r > radiusM || (i === 0 && j === 0)) continue;
      read(r, columns.at[x] as number, rows.at[y] as number, i * stepM, j * stepM);
    }
  }
  for (let a = 0; a < rim; a++) {
    const angle = (2 * Math.PI * a) / rim;
    const east = radiusM * Math.cos(angle);
    const north = radiusM * Math.sin(angle);
    const cell = lonLatToCell(grid, fix.lon + east * lonPerM, fix.lat + north * latPerM);
    if (inGrid(grid, cell)) read(radiusM, cell.col, cell.row, east, north);
    else covered = false;
  }
  return { cells, covered };
}

/** The grid's columns, or rows, at each step from the fix, as far as the grid goes. `whole`: that is all of them. */
function stepsInGrid(steps: number, size: number, cellAt: (step: number) => number) {
  const isInside = (step: number) => {
    const cell = cellAt(step);
    return cell >= 0 && cell < size;
  };
  let from = 0;
  let to = 0;
  while (from > -steps && isInside(from - 1)) from--;
  while (to < steps && isInside(to + 1)) to++;
  const at = Float64Array.from({ length: to - from + 1 }, (_, k) => cellAt(from + k));
  return { from, at, whole: from === -steps && to === steps };
}

/**
 * Whether every cell that a disc touches is deeper than that. "failure" when all that have a depth are, and the others
 * lack it because their reads failed.
 */
function discClearance(
  win: DepthWindow,
  { lon, lat }: LatLon,
  radiusM: number,
  leastDepthM: number,
): "clear" | "failure" | "no" {
  const { grid, known, depthCD } = win;
  const { width, height, cellSize } = grid;
  const radius = Number.isFinite(radiusM) && radiusM > 0 ? radiusM : 0;
  const { col, row } = lonLatToCell(grid, lon, lat);
  const n = Math.ceil(radius / cellSize) + 1;
  const west = Math.floor(col) - n;
  const north = Math.floor(row) - n;
  const east = west + 2 * n;
  const south = north + 2 * n;
  if (!(west >= 0 && north >= 0 && east < width && south < height)) return "no";

  let isBlocked = false;
  for (let y = north; y <= south; y++) {
    const dy = Math.max(0, Math.abs(row - (y + 0.5)) - 0.5) * cellSize;
    if (dy > radius) continue;
    for (let x = west; x <= east; x++) {
      const dx = Math.max(0, Math.abs(col - (x + 0.5)) - 0.5) * cellSize;
      if (dx * dx + dy * dy > radius * radius) continue;
      const cell = y * width + x;
      if (known[cell] === 1) {
        if (!((depthCD[cell] as number) > leastDepthM)) return "no";
      } else {
        if (!isReadFailedIn(win, x, y)) return "no";
        isBlocked = true;
      }
    }
  }
  return isBlocked ? "failure" : "clear";
}

function isReadFailedIn(win: DepthWindow, x: number, y: number): boolean {
  if (win.failedAreas.length === 0) return false;
  const { bbox, width, height } = win.grid;
  const [w, s, e, n] = bbox;
  const top = lat2mercY(n);
  const lat = mercY2lat(top - ((y + 0.5) / height) * (top - lat2mercY(s)));
  return readFailedAt(win, w + ((x + 0.5) / width) * (e - w), lat);
}
