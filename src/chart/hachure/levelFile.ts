// The file of a level tile, and its coverage at the size it is shown at.
import { LEVELS } from "./reliefGate.ts";

/** The file: a byte for its version, the gain map, then the picture, whose red channel is the coverage. */
export const LEVEL_FILE = 1;
/** The gain map has this many values a side, each from 0 to `GAIN_FULL`. */
export const GAIN_SIDE = 16;
export const GAIN_FULL = 64;

const SIZE = LEVELS.size;
/** Gains are shares of this. */
const UNIT = 4096;

export interface LevelFile {
  /** How much of the ink that is lost by shrinking is given back. */
  readonly gain: Uint8Array;
  readonly image: Uint8Array<ArrayBuffer>;
}

export function splitLevelFile(bytes: Uint8Array): LevelFile {
  const from = 1 + GAIN_SIDE * GAIN_SIDE;
  if (bytes[0] !== LEVEL_FILE || bytes.length <= from) throw new Error("hachure level: not a level file");
  const gain = bytes.slice(1, from);
  if (gain.some((value) => value > GAIN_FULL)) throw new Error("hachure level: gain");
  return { gain, image: bytes.slice(from) };
}

/** Pixels of a side where a CSS pixel has so many. No level is shown larger than it is. */
export const levelSide = (dpr = 1): number => Math.max(1, Math.min(SIZE, Math.round(512 * dpr)));

interface Shares {
  /** For each shown pixel where its source pixels begin among the `weights`, and among the source's own. */
  readonly from: Int32Array;
  readonly first: Int32Array;
  /** How many parts of the shown pixel's side each covers: all of one together are `SIZE`. */
  readonly weights: Int32Array;
}

function sharesOf(side: number): Shares {
  const from = new Int32Array(side + 1);
  const first = new Int32Array(side);
  const weights: number[] = [];
  for (let i = 0; i < side; i += 1) {
    const [start, end] = [i * SIZE, (i + 1) * SIZE];
    first[i] = Math.floor(start / side);
    for (let at = Math.floor(start / side) * side; at < end; at += side) {
      weights.push(Math.min(end, at + side) - Math.max(start, at));
    }
    from[i + 1] = weights.length;
  }
  return { from, first, weights: Int32Array.from(weights) };
}

/** `coverage` has `LEVELS.size` a side, the answer `side`. `shown`: device pixels that it stands for. */
export function reduceLevel(
  coverage: Uint8Array,
  gain: Uint8Array,
  side: number,
  shown = side,
): Uint8Array<ArrayBuffer> {
  if (!Number.isInteger(side) || side < 1 || side > SIZE) {
    throw new Error(`a level tile is shown at 1 to ${SIZE} px, not ${side}`);
  }
  const reduced =
    side === SIZE ? Uint8Array.from(coverage) : 2 * side === SIZE ? halved(coverage) : averaged(coverage, side);
  if (shown === SIZE) return reduced;
  const gainsOf = gains(gain, side, shown);
  for (let j = 0; j < side; j += 1) giveBack(reduced, j * side, gainsOf(j));
  return reduced;
}

function giveBack(reduced: Uint8Array, start: number, gains: Int32Array): void {
  for (let i = 0; i < gains.length; i += 1) {
    const given = Math.floor(((reduced[start + i] as number) * (gains[i] as number) + UNIT / 2) / UNIT);
    reduced[start + i] = Math.min(255, given);
  }
}

/** As most screens show it: the same as `averaged`, and much sooner. */
function halved(coverage: Uint8Array): Uint8Array<ArrayBuffer> {
  const reduced = new Uint8Array((SIZE / 2) ** 2);
  for (let y = 0; y < SIZE; y += 2) halveRows(coverage, y * SIZE, reduced, (y * SIZE) / 4);
  return reduced;
}

function halveRows(coverage: Uint8Array, from: number, reduced: Uint8Array, to: number): void {
  for (let i = 0; i < SIZE / 2; i += 1) {
    const at = from + 2 * i;
    const above = (coverage[at] as number) + (coverage[at + 1] as number);
    const below = (coverage[at + SIZE] as number) + (coverage[at + SIZE + 1] as number);
    reduced[to + i] = (above + below + 2) >> 2;
  }
}

function averaged(coverage: Uint8Array, side: number): Uint8Array<ArrayBuffer> {
  const shares = sharesOf(side);
  const { from, first, weights } = shares;
  const rows = new Int32Array(side * SIZE);
  for (let y = 0; y < SIZE; y += 1) reduceRow(coverage, y * SIZE, shares, rows, y * side, side);
  const reduced = new Uint8Array(side * side);
  // No sum passes SIZE * SIZE * 255, which 32 bits hold.
  const sums = new Int32Array(side);
  for (let j = 0; j < side; j += 1) {
    sums.fill(0);
    for (let k = from[j] as number; k < (from[j + 1] as number); k += 1) {
      const weight = weights[k] as number;
      const row = ((first[j] as number) + k - (from[j] as number)) * side;
      addWeighed(rows, row, weight, sums);
    }
    for (let i = 0; i < side; i += 1) {
      reduced[j * side + i] = Math.floor((sums[i] as number) / (SIZE * SIZE) + 0.5);
    }
  }
  return reduced;
}

function reduceRow(
  coverage: Uint8Array,
  start: number,
  { from, first, weights }: Shares,
  rows: Int32Array,
  to: number,
  side: number,
): void {
  for (let i = 0; i < side; i += 1) {
    const begin = from[i] as number;
    const end = from[i + 1] as number;
    const source = start + (first[i] as number) - begin;
    let sum = 0;
    for (let k = begin; k < end; k += 1) sum += (weights[k] as number) * (coverage[source + k] as number);
    rows[to + i] = sum;
  }
}

function addWeighed(rows: Int32Array, start: number, weight: number, sums: Int32Array): void {
  for (let i = 0; i < sums.length; i += 1) sums[i] = (sums[i] as number) + weight * (rows[start + i] as number);
}

/** Of a whole row: the same array for each. */
function gains(map: Uint8Array, side: number, shown: number): (j: number) => Int32Array {
  // The map's values lie in the middle of their squares.
  const before = new Int32Array(side);
  const share = new Int32Array(side);
  for (let i = 0; i < side; i += 1) {
    const at = Math.min(GAIN_SIDE - 1, Math.max(0, ((i + 0.5) * GAIN_SIDE) / side - 0.5));
    before[i] = Math.min(GAIN_SIDE - 2, Math.floor(at));
    share[i] = Math.round((at - (before[i] as number)) * GAIN_FULL);
  }
  const row = new Int32Array(side);
  const unit = ((SIZE - shown) * UNIT) / (GAIN_FULL ** 3 * shown);
  return (j) => {
    const south = share[j] as number;
    const start = (before[j] as number) * GAIN_SIDE;
    for (let i = 0; i < side; i += 1) {
      const at = start + (before[i] as number);
      const east = share[i] as number;
      const above = (map[at] as number) * (GAIN_FULL - east) + (map[at + 1] as number) * east;
      const below = (map[at + GAIN_SIDE] as number) * (GAIN_FULL - east) + (map[at + GAIN_SIDE + 1] as number) * east;
      row[i] = UNIT + Math.floor((above * (GAIN_FULL - south) + below * south) * unit + 0.5);
    }
    return row;
  };
}

/** Four rasters to one of the same size: north-west, north-east, south-west, south-east. One that lacks is empty. */
export function composeLevels(
  children: readonly (Uint8Array | undefined)[],
  side: number,
): Uint8Array<ArrayBuffer> | undefined {
  if (!children.some((child) => child !== undefined)) return undefined;
  const parent = new Uint8Array(side * side);
  const at = (x: number, y: number): number => {
    const child = children[(y >= side ? 2 : 0) + (x >= side ? 1 : 0)];
    return child ? (child[(y % side) * side + (x % side)] as number) : 0;
  };
  for (let j = 0; j < side; j += 1) {
    for (let i = 0; i < side; i += 1) {
      const [x, y] = [2 * i, 2 * j];
      parent[j * side + i] = (at(x, y) + at(x + 1, y) + at(x, y + 1) + at(x + 1, y + 1) + 2) >> 2;
    }
  }
  return parent;
}
