// Where a way is too shallow at low water.
import type { ShallowStretch } from "../../../src/route/planRecord.ts";
import { type CellPoint, cellsAlong } from "../search/cellWalk.ts";
import type { RouteGrid } from "../search/routeGrid.ts";

/** Stretches that lie no farther apart are one. */
const JOINED_M = 100;

export interface MarkedPath {
  /** With a point where each stretch begins and ends. */
  readonly path: readonly CellPoint[];
  /**
   * Each is the index of its first point in `path`, that of its last, and the least depth rounded
   * down to hundredths: 1.239 becomes 1.23.
   */
  readonly stretches: readonly ShallowStretch[];
}

interface Stretch {
  first: number;
  last: number;
  min: number;
}

export function shallowStretches(path: readonly CellPoint[], grid: RouteGrid): MarkedPath {
  const marked = path.slice(0, 1);
  const stretches: Stretch[] = [];
  // Kept across the legs, so a stretch may run on past a bend of the way.
  let open: Stretch | null = null;
  for (let i = 1; i < path.length; i++) {
    const [from, to] = [path[i - 1] as CellPoint, path[i] as CellPoint];
    /** The index of a point there. */
    const pointAt = (part: number): number => {
      // At part 0 the point is `from`, which already ends `marked`, so none is added. From (2,0)
      // to (6,0), part 0.25 adds (3,0).
      if (part > 0) marked.push({ x: from.x + part * (to.x - from.x), y: from.y + part * (to.y - from.y) });
      return marked.length - 1;
    };
    cellsAlong(from, to, (column, row, enters) => {
      const depth = grid.chart(column, row);
      if (depth >= grid.keel) {
        if (open) {
          open.last = pointAt(enters);
          // One that opens and closes at the same point has no length and is dropped.
          if (open.last > open.first) stretches.push(open);
        }
        open = null;
      } else if (open) open.min = Math.min(open.min, depth);
      else open = { first: pointAt(enters), last: -1, min: depth };
    });
    marked.push(to);
  }
  // TypeScript does not follow assignments made inside the callback and would take `open` for null
  // here, hence the cast. A stretch still open ends with the way.
  const left = open as Stretch | null;
  if (left) stretches.push({ ...left, last: marked.length - 1 });
  return {
    path: marked,
    stretches: joined(stretches, marked, grid).map(({ first, last, min }) => [
      first,
      last,
      Math.floor(min * 100) / 100,
    ]),
  };
}

function joined(stretches: readonly Stretch[], path: readonly CellPoint[], { scale }: RouteGrid): readonly Stretch[] {
  const result: Stretch[] = [];
  for (const stretch of stretches) {
    const before = result.at(-1);
    // The gap is measured along the way, not straight across. With 80 m between them, points 3 to
    // 5 at 1.2 and 7 to 9 at 0.8 become 3 to 9 at 0.8, the deeper water between included.
    if (
      before &&
      lengthBetween(path, before.last, stretch.first) * scale.cellM(path[stretch.first]?.y ?? 0) <= JOINED_M
    ) {
      before.last = stretch.last;
      before.min = Math.min(before.min, stretch.min);
    } else result.push({ ...stretch });
  }
  // Its entries are copies, so widening one leaves the stretches that were passed in alone.
  return result;
}

/** Along the path, in cells. */
export function lengthBetween(path: readonly CellPoint[], first: number, last: number): number {
  let length = 0;
  for (let i = first + 1; i <= last; i++) {
    const [a, b] = [path[i - 1] as CellPoint, path[i] as CellPoint];
    length += Math.hypot(b.x - a.x, b.y - a.y);
  }
  return length;
}
