// Keeps a way within the channel that it uses: where it would leave one and come back, it stays.
import type { Pause } from "../../../src/compute/workSteps.ts";
import { cellAt, STEP_X, STEP_Y, searchCells } from "../search/cellSearch.ts";
import type { CellPoint } from "../search/cellWalk.ts";
import type { RouteGrid } from "../search/routeGrid.ts";
import { lengthBetween } from "./shallowStretches.ts";

/** A way so near a channel belongs to it. */
const NEAR_M = 300;
/** How much longer the way along the channel may be. */
const LONGER = { ratio: 1.25, byM: 463 } as const;

export interface PathPiece {
  readonly path: readonly CellPoint[];
  /** On which its lines are judged. */
  readonly grid: RouteGrid;
}

interface Run {
  readonly first: number;
  readonly last: number;
}

/** The pieces follow each other; each begins where the one before ends. */
export async function channelDetours(
  path: readonly CellPoint[],
  grid: RouteGrid,
  isChannel: ((column: number, row: number) => boolean) | null,
  pause: Pause,
): Promise<readonly PathPiece[]> {
  if (!isChannel || path.length < 3) return [{ path, grid }];
  const runs = runsOf(path, isChannel);
  if (runs.length === 0) return [{ path, grid }];
  const cellM = grid.scale.cellM(path[0]?.y ?? 0);
  const near = Math.ceil(NEAR_M / cellM);
  const inChannel = grid.with({ only: isChannel, within: null });

  const pieces: PathPiece[] = [];
  let at = 0;
  for (const group of groupsOf(runs, path, isChannel, near)) {
    const whole = { first: (group[0] as Run).first, last: (group.at(-1) as Run).last };
    const found = group.length > 1 ? await along(whole) : null;
    for (const run of found ? [whole] : group) {
      const way = found ?? (await along(run));
      if (!way) continue;
      if (run.first > at) pieces.push({ path: path.slice(at, run.first + 1), grid });
      pieces.push({ path: way, grid: inChannel });
      at = run.last;
    }
  }
  if (at < path.length - 1) pieces.push({ path: path.slice(at), grid });
  return pieces;

  async function along({ first, last }: Run): Promise<readonly CellPoint[] | null> {
    if (last === first) return null;
    const way = await searchCells(inChannel, cellAt(path[first] as CellPoint), cellAt(path[last] as CellPoint), pause);
    if (!way || way.length < 2) return null;
    const before = lengthBetween(path, first, last);
    const most = Math.max(LONGER.ratio * before, before + LONGER.byM / cellM);
    return lengthBetween(way, 0, way.length - 1) <= most ? way : null;
  }
}

/** Of inner points that lie in a channel. */
function runsOf(path: readonly CellPoint[], isChannel: (column: number, row: number) => boolean): readonly Run[] {
  const runs: Run[] = [];
  for (let i = 1; i < path.length - 1; i++) {
    const { column, row } = cellAt(path[i] as CellPoint);
    if (!isChannel(column, row)) continue;
    const before = runs.at(-1);
    if (before?.last === i - 1) runs[runs.length - 1] = { first: before.first, last: i };
    else runs.push({ first: i, last: i });
  }
  return runs;
}

/** Runs between which the way never gets far from a channel. */
function groupsOf(
  runs: readonly Run[],
  path: readonly CellPoint[],
  isChannel: (column: number, row: number) => boolean,
  near: number,
): readonly (readonly Run[])[] {
  const isNear = (point: CellPoint): boolean => {
    const { column, row } = cellAt(point);
    for (let step = 1; step <= near; step++) {
      for (let i = 0; i < 8; i++) {
        if (isChannel(column + step * (STEP_X[i] as number), row + step * (STEP_Y[i] as number))) return true;
      }
    }
    return false;
  };
  const groups: Run[][] = [];
  for (const run of runs) {
    const group = groups.at(-1);
    const before = group?.at(-1);
    if (group && before && path.slice(before.last + 1, run.first).every(isNear)) group.push(run);
    else groups.push([run]);
  }
  return groups;
}
