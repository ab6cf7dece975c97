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

/** By source pixel, how many parts of a shown pixel's side it covers: all of them together are `SIZE`. */
function sharesOf(side: number): { readonly first: Int32Array; readonly shares: readonly Int32Array[] } {
  const first = new Int32Array(side);
  const shares = Array.from({ length: side }, (_, i) => {
    const from = i * SIZE;
    const to = from + SIZE;
    first[i] = Math.floor(from / side);
    const count = Math.ceil(to / side) - (first[i] as number);
    return Int32Array.from({ length: count }, (_, k) => {
      const at = ((first[i] as number) + k) * side;
      return Math.min(to, at + side) - Math.max(from, at);
    });
  });
  return { first, shares };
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
  const { first, shares } = sharesOf(side);
  const rows = new Float64Array(side * SIZE);
  for (let y = 0; y < SIZE; y += 1) {
    for (let i = 0; i < side; i += 1) {
      const share = shares[i] as Int32Array;
      const from = y * SIZE + (first[i] as number);
      let sum = 0;
      for (let k = 0; k < share.length; k += 1) sum += (share[k] as number) * (coverage[from + k] as number);
      rows[y * side + i] = sum;
    }
  }
  const reduced = new Uint8Array(side * side);
  const gainAt = shown === SIZE ? undefined : gains(gain, side, shown);
  for (let j = 0; j < side; j += 1) {
    const share = shares[j] as Int32Array;
    for (let i = 0; i < side; i += 1) {
      let sum = 0;
      for (let k = 0; k < share.length; k += 1) {
        sum += (share[k] as number) * (rows[((first[j] as number) + k) * side + i] as number);
      }
      const pixel = Math.floor(sum / (SIZE * SIZE) + 0.5);
      if (pixel === 0) continue;
      reduced[j * side + i] = gainAt ? Math.min(255, Math.floor((pixel * gainAt(i, j) + UNIT / 2) / UNIT)) : pixel;
    }
  }
  return reduced;
}

function gains(map: Uint8Array, side: number, shown: number): (i: number, j: number) => number {
  // The map's values lie in the middle of their squares.
  const before = new Int32Array(side);
  const share = new Int32Array(side);
  for (let i = 0; i < side; i += 1) {
    const at = Math.min(GAIN_SIDE - 1, Math.max(0, ((i + 0.5) * GAIN_SIDE) / side - 0.5));
    before[i] = Math.min(GAIN_SIDE - 2, Math.floor(at));
    share[i] = Math.round((at - (before[i] as number)) * GAIN_FULL);
  }
  return (i, j) => {
    const at = (before[j] as number) * GAIN_SIDE + (before[i] as number);
    const [east, south] = [share[i] as number, share[j] as number];
    const above = (map[at] as number) * (GAIN_FULL - east) + (map[at + 1] as number) * east;
    const below = (map[at + GAIN_SIDE] as number) * (GAIN_FULL - east) + (map[at + GAIN_SIDE + 1] as number) * east;
    const weighed = above * (GAIN_FULL - south) + below * south;
    return UNIT + Math.floor((weighed * (SIZE - shown) * UNIT) / (GAIN_FULL ** 3 * shown) + 0.5);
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
