// The exact squared distance of every cell to the nearest marked one. First up and down the columns, row by row as the
// cells lie in memory; then along each row, as the lower envelope of the parabolas that stand on its columns.
import { usedFloat64 } from "../chart/depth/spareArrays.ts";
import { finish, type Steps } from "./workSteps.ts";

const ROWS_PER_PAUSE = 32;

/** The scratch of one row, as long as the row. */
interface Envelope {
  /** The columns whose parabolas form the envelope, from the left. */
  readonly positions: Int32Array;
  /** Where each begins to be the lowest, and where the last one ends: one item more. */
  readonly boundaries: Float64Array;
}

const envelopeFor = (length: number): Envelope => ({
  positions: new Int32Array(length),
  boundaries: new Float64Array(length + 1),
});

/**
 * At each of `n` places the least of `values[q] + (distance to q)²`, put into `output` from `start` on. Places whose value
 * is `none` have no parabola; without any the row is left as it is.
 */
function lowerEnvelope(
  values: Float64Array,
  output: Float64Array,
  { positions, boundaries }: Envelope,
  n: number,
  none: number,
  start = 0,
): void {
  let last = -1;
  for (let q = 0; q < n; q += 1) {
    const value = values[q] as number;
    if (value === none) continue;
    const height = value + q * q;
    let from = Number.NEGATIVE_INFINITY;
    while (last >= 0) {
      const p = positions[last] as number;
      from = (height - (values[p] as number) - p * p) / (2 * (q - p));
      if (from > (boundaries[last] as number)) break;
      last -= 1;
    }
    last += 1;
    positions[last] = q;
    boundaries[last] = last === 0 ? Number.NEGATIVE_INFINITY : from;
  }
  if (last < 0) return;
  boundaries[last + 1] = Number.POSITIVE_INFINITY;
  let k = 0;
  for (let q = 0; q < n; q += 1) {
    while ((boundaries[k + 1] as number) < q) k += 1;
    const p = positions[k] as number;
    output[start + q] = (q - p) * (q - p) + (values[p] as number);
  }
}

/** `none` stands where there is no cell of the target. */
export function* squaredDistanceSteps(
  cells: Uint8Array,
  width: number,
  height: number,
  target: number,
  none: number,
  output: Float64Array,
): Steps<Float64Array> {
  for (let row = 0; row < height; row += 1) {
    if (row > 0 && row % ROWS_PER_PAUSE === 0) yield;
    sweepDown(cells, width, row, target, none, output);
  }
  const values = new Float64Array(width);
  const envelope = envelopeFor(width);
  const below = new Float64Array(width).fill(none);
  for (let row = height - 1; row >= 0; row -= 1) {
    if (row < height - 1 && row % ROWS_PER_PAUSE === 0) yield;
    sweepUp(output, row * width, none, below, values);
    lowerEnvelope(values, output, envelope, width, none, row * width);
  }
  return output;
}

/** The distance to the nearest target at or above each cell of a row. */
function sweepDown(
  cells: Uint8Array,
  width: number,
  row: number,
  target: number,
  none: number,
  output: Float64Array,
): void {
  const start = row * width;
  for (let at = start; at < start + width; at += 1) {
    if (cells[at] === target) output[at] = 0;
    else output[at] = row === 0 ? none : (output[at - width] as number) + 1;
  }
}

/** Takes a row's distances out of `output`, and gives the squared ones of its columns in `values`. */
function sweepUp(output: Float64Array, start: number, none: number, below: Float64Array, values: Float64Array): void {
  for (let col = 0; col < values.length; col += 1) {
    const near = Math.min(output[start + col] as number, (below[col] as number) + 1);
    // Beside so great a number, the steps counted from it vanish.
    const isNone = near >= none;
    below[col] = isNone ? none : near;
    values[col] = isNone ? none : near * near;
    output[start + col] = none;
  }
}

/** Whoever needs it no more may let it go to the next one. */
export function squaredDistance(
  cells: Uint8Array,
  width: number,
  height: number,
  target: number,
  none: number,
): Float64Array {
  return finish(squaredDistanceSteps(cells, width, height, target, none, usedFloat64(width * height)));
}
