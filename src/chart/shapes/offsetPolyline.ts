// A line moved sideways: round its bends too it keeps the distance. Lines are flat lists: x, y, x, y and so on.

type Vector = readonly [x: number, y: number];

/** How far a sharp corner may come out, in distances. */
const LONGEST_CORNER = 2;

/** To the left as it runs where y grows upwards, to the right where it grows downwards. */
export function offsetPolyline(line: ArrayLike<number>, distance: number): number[] {
  const path = withoutRepeats(line);
  if (path.length < 4) return path;
  const moved: number[] = [];
  let before = normalFrom(path, 0);
  for (let i = 0; i < path.length; i += 2) {
    const after = i + 2 < path.length ? normalFrom(path, i) : before;
    const [x, y] = cornerOf(before, after);
    moved.push((path[i] as number) + x * distance, (path[i + 1] as number) + y * distance);
    before = after;
  }
  return moved;
}

/** A point that is told twice has no direction. */
function withoutRepeats(line: ArrayLike<number>): number[] {
  const path: number[] = [];
  for (let i = 0; i + 1 < line.length; i += 2) {
    const [x, y] = [line[i] as number, line[i + 1] as number];
    if (x !== path.at(-2) || y !== path.at(-1)) path.push(x, y);
  }
  return path;
}

function normalFrom(path: readonly number[], i: number): Vector {
  const dx = (path[i + 2] as number) - (path[i] as number);
  const dy = (path[i + 3] as number) - (path[i + 1] as number);
  const length = Math.hypot(dx, dy);
  return [-dy / length, dx / length];
}

function cornerOf(before: Vector, after: Vector): Vector {
  const [x, y] = [before[0] + after[0], before[1] + after[1]];
  const size = Math.hypot(x, y);
  // Where the line turns back, the corner follows the way back.
  if (size < 1e-9) return after;
  const far = Math.min(LONGEST_CORNER, size / Math.max(1e-9, x * after[0] + y * after[1]));
  return [(x / size) * far, (y / size) * far];
}
