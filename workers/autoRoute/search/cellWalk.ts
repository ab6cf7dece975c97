// Which cells a straight line crosses, and which lie around a way found before. Points in cells: a centre ends in .5.

export interface CellPoint {
  readonly x: number;
  readonly y: number;
}

/** Nearer than this to a corner a line passes through it. */
const CORNER = 1e-10;

/**
 * Whether every cell that the line crosses may be passed. Through a corner both cells beside it count, and along a border
 * those on either side: a boat has a width.
 */
export function walkCells(
  from: CellPoint,
  to: CellPoint,
  isPassable: (column: number, row: number) => boolean,
): boolean {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const besideX = dx === 0 && Number.isInteger(from.x);
  const besideY = dy === 0 && Number.isInteger(from.y);
  const passes = (column: number, row: number): boolean =>
    isPassable(column, row) &&
    (!besideX || isPassable(column - 1, row)) &&
    (!besideY || isPassable(column, row - 1)) &&
    (!(besideX && besideY) || isPassable(column - 1, row - 1));
  let [column, row] = [Math.floor(from.x), Math.floor(from.y)];
  const [endColumn, endRow] = [Math.floor(to.x), Math.floor(to.y)];
  const [stepX, stepY] = [Math.sign(dx), Math.sign(dy)];
  const [eachX, eachY] = [1 / Math.abs(dx), 1 / Math.abs(dy)];
  let nextX = firstBorder(from.x, column, stepX, eachX);
  let nextY = firstBorder(from.y, row, stepY, eachY);
  if (!passes(column, row)) return false;
  while (Math.min(nextX, nextY) < 1) {
    if (Math.abs(nextX - nextY) < CORNER) {
      if (!passes(column + stepX, row) || !passes(column, row + stepY)) return false;
      column += stepX;
      row += stepY;
      nextX += eachX;
      nextY += eachY;
    } else if (nextX < nextY) {
      column += stepX;
      nextX += eachX;
    } else {
      row += stepY;
      nextY += eachY;
    }
    if (!passes(column, row)) return false;
  }
  return (column === endColumn && row === endRow) || passes(endColumn, endRow);
}

/** Each cell that the line crosses, with the part of the line that lies in it: from 0 at its start to 1 at its end. */
export function cellsAlong(
  from: CellPoint,
  to: CellPoint,
  visit: (column: number, row: number, enters: number, leaves: number) => void,
): void {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  let [column, row] = [Math.floor(from.x), Math.floor(from.y)];
  const [stepX, stepY] = [Math.sign(dx), Math.sign(dy)];
  const [eachX, eachY] = [1 / Math.abs(dx), 1 / Math.abs(dy)];
  let nextX = firstBorder(from.x, column, stepX, eachX);
  let nextY = firstBorder(from.y, row, stepY, eachY);
  let enters = 0;
  for (;;) {
    const leaves = Math.min(nextX, nextY, 1);
    if (leaves > enters || enters === 0) visit(column, row, enters, leaves);
    if (leaves >= 1) return;
    enters = leaves;
    if (nextX <= nextY) {
      column += stepX;
      nextX += eachX;
    } else {
      row += stepY;
      nextY += eachY;
    }
  }
}

/** Where along a line its first border between two columns or rows lies. */
function firstBorder(at: number, cell: number, step: number, each: number): number {
  if (step === 0) return Number.POSITIVE_INFINITY;
  return (step > 0 ? cell + 1 - at : at - cell) * each;
}

/** The cells within a radius of a way, each with its nearest point of the way. */
export interface Corridor {
  /** By `corridorKey`. */
  readonly slots: ReadonlyMap<number, number>;
  /** Squared, from the cell's centre, in cells. */
  readonly distance: Float64Array;
  /** Along the way: from its start to that point, and on to its end. */
  readonly from: Float64Array;
  readonly to: Float64Array;
}

/** Rows of the finest zoom keep within 53 bits with it. */
const ROW = 2 ** 26;

export const corridorKey = (column: number, row: number): number => row * ROW + column;

export function corridorSlots(path: readonly CellPoint[], radius: number): Corridor {
  const along = new Float64Array(path.length);
  for (let i = 1; i < path.length; i++) {
    const [a, b] = [path[i - 1] as CellPoint, path[i] as CellPoint];
    along[i] = (along[i - 1] as number) + Math.hypot(b.x - a.x, b.y - a.y);
  }
  const length = along.at(-1) ?? 0;
  const slots = new Map<number, number>();
  const distance: number[] = [];
  const nearest: number[] = [];
  for (const [i, { x, y }] of path.entries()) {
    const [column, row] = [Math.floor(x), Math.floor(y)];
    for (let r = row - radius; r <= row + radius; r++) {
      for (let c = column - radius; c <= column + radius; c++) {
        const squared = (c + 0.5 - x) ** 2 + (r + 0.5 - y) ** 2;
        const key = corridorKey(c, r);
        const slot = slots.get(key);
        if (slot === undefined) {
          slots.set(key, distance.length);
          distance.push(squared);
          nearest.push(i);
        } else if (squared < (distance[slot] as number)) {
          distance[slot] = squared;
          nearest[slot] = i;
        }
      }
    }
  }
  const from = Float64Array.from(nearest, (i) => along[i] as number);
  return { slots, distance: Float64Array.from(distance), from, to: from.map((done) => length - done) };
}
