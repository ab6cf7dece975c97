// Bends a way onto a recommended track that runs close to it.
import type { CellPoint } from "../search/cellWalk.ts";
import type { RouteGrid } from "../search/routeGrid.ts";

/** So close a track is followed. */
const NEAR_M = 300;
/**
 * In cells. Points no farther apart than this count as one.
 */
const SAME = 1e-6;

/** On a way or a line: the piece that it lies on, and how far along. */
interface Sample {
  readonly piece: number;
  readonly point: CellPoint;
}

/**
 * The nearest place on a line to a given point, with `away` in cells as well.
 */
interface Foot {
  readonly away: number;
  /** Along the line, in cells. */
  readonly along: number;
  readonly point: CellPoint;
}

const apart = (a: CellPoint, b: CellPoint): number => Math.hypot(a.x - b.x, a.y - b.y);

/** `lines`: in the grid's cells. Throws `NotLoaded`. */
export function followRecommendedLines(
  path: readonly CellPoint[],
  grid: RouteGrid,
  lines: readonly (readonly CellPoint[])[],
): readonly CellPoint[] {
  // The scale is taken once, at the row of the first point, and serves for the whole way. An empty
  // way falls back to row 0 and comes back as it was.
  const near = NEAR_M / grid.scale.cellM(path[0]?.y ?? 0);
  let result = path;
  // Each line bends what the lines before it left, so their order can change the result.
  for (const line of lines) result = followOne(result, grid, line, near);
  return result;
}

function followOne(path: readonly CellPoint[], grid: RouteGrid, line: readonly CellPoint[], near: number) {
  // Four samples or more to each stretch of `near`, so that a short approach to the track is not
  // stepped over.
  const samples = samplesOf(path, near / 4);
  const along = distancesAlong(line);
  const feet = samples.map(({ point }) => footOn(line, along, point));
  let result = path;
  // Runs of near samples are taken from the end of the way back: a bend shifts the points after
  // it, while the `piece` of earlier samples must still fit `result`.
  for (let last = feet.length - 1; last >= 0; last--) {
    if ((feet[last] as Foot).away > near) continue;
    let first = last;
    while (first > 0 && (feet[first - 1] as Foot).away <= near) first -= 1;
    const [from, to] = [feet[first] as Foot, feet[last] as Foot];
    // At least 600 m of track must lie between the two feet. A way that crosses the track at a
    // right angle keeps its foot in one place, so the difference is 0 and it stays straight.
    if (Math.abs(to.along - from.along) >= 2 * near) {
      const [start, end] = [samples[first] as Sample, samples[last] as Sample];
      const head = result.slice(0, start.piece + 1);
      const tail = result.slice(end.piece + 1);
      const bent = withoutDoubles([
        ...head,
        from.point,
        ...between(line, along, from.along, to.along),
        to.point,
        ...tail,
      ]);
      if (isAsDeep(bent, result, grid)) result = bent;
    }
    // The loop's own step then goes on at `first - 1`, which is too far away or before the start.
    last = first;
  }
  return result;
}

/** Never over shallower water than before, nor than the boat needs. */
function isAsDeep(bent: readonly CellPoint[], path: readonly CellPoint[], grid: RouteGrid): boolean {
  // With a keel of 3, a way of least depth 5 may be bent over 3.5 but not over 2.9; one of 2 may
  // be bent over 2 but not over 1.9. A leg without a line refuses the bend.
  const before = leastOn(path, grid);
  const after = leastOn(bent, grid);
  return before !== null && after !== null && after >= Math.min(before, grid.keel);
}

function leastOn(path: readonly CellPoint[], grid: RouteGrid): number | null {
  let min = Number.POSITIVE_INFINITY;
  for (let i = 1; i < path.length; i++) {
    const line = grid.line(path[i - 1] as CellPoint, path[i] as CellPoint);
    if (!line) return null;
    min = Math.min(min, line.min);
  }
  return min;
}

function samplesOf(path: readonly CellPoint[], every: number): readonly Sample[] {
  const samples: Sample[] = [];
  for (let piece = 0; piece < path.length - 1; piece++) {
    const [a, b] = [path[piece] as CellPoint, path[piece + 1] as CellPoint];
    const steps = Math.max(1, Math.ceil(apart(a, b) / every));
    const isLast = piece === path.length - 2;
    // A piece leaves its end to the next one, and the last piece adds its own. Two pieces of 10
    // cells with `every` at 4 take 3 steps each and give 3 + 4 samples.
    for (let i = 0; i < steps + (isLast ? 1 : 0); i++) {
      samples.push({ piece, point: { x: a.x + ((b.x - a.x) * i) / steps, y: a.y + ((b.y - a.y) * i) / steps } });
    }
  }
  return samples;
}

function distancesAlong(line: readonly CellPoint[]): readonly number[] {
  let sum = 0;
  return line.map((point, i) => {
    if (i > 0) sum += apart(line[i - 1] as CellPoint, point);
    return sum;
  });
}

function footOn(line: readonly CellPoint[], along: readonly number[], at: CellPoint): Foot {
  let best: Foot = { away: Number.POSITIVE_INFINITY, along: 0, point: at };
  for (let i = 1; i < line.length; i++) {
    const [a, b] = [line[i - 1] as CellPoint, line[i] as CellPoint];
    const [dx, dy] = [b.x - a.x, b.y - a.y];
    const length2 = dx * dx + dy * dy;
    // Held between 0 and 1 so that the foot stays on the piece. From (0,0) to (10,0), a point at
    // (4,3) gives 0.4, and one at (12,3) gives 1. A piece without length would divide by zero.
    const part = length2 === 0 ? 0 : Math.min(1, Math.max(0, ((at.x - a.x) * dx + (at.y - a.y) * dy) / length2));
    const point = { x: a.x + part * dx, y: a.y + part * dy };
    const away = apart(point, at);
    if (away < best.away) best = { away, along: (along[i - 1] as number) + part * Math.sqrt(length2), point };
  }
  return best;
}

/** The line's own points there, in the way's direction. */
function between(line: readonly CellPoint[], along: readonly number[], from: number, to: number): readonly CellPoint[] {
  const [least, most] = [Math.min(from, to), Math.max(from, to)];
  // Both ends are left out, since the caller adds the feet there itself.
  const points = line.filter((_, i) => (along[i] as number) > least && (along[i] as number) < most);
  return from <= to ? points : points.toReversed();
}

const withoutDoubles = (path: readonly CellPoint[]): readonly CellPoint[] =>
  path.filter((point, i) => i === 0 || apart(path[i - 1] as CellPoint, point) > SAME);
