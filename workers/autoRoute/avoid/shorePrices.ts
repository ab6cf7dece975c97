// Dearer cells near a shore, so that a way keeps to the middle of narrow water.

/** Farther than this from any shore water costs what it costs in the open. */
const NEAR_M = 300;
/** What a cell on the shore costs beyond one in the open. */
const MOST = 15;
/** Cells to a block's side. */
const SIDE = 128;

/** Each value becomes the least way to a 0, in steps along rows and columns of 1. In place. */
export function chamferDistance(values: Float32Array, width: number, height: number, diagonal = Math.SQRT2): void {
  const last = width - 1;
  for (let row = 0, at = 0; row < height; row++) {
    for (let column = 0; column < width; column++, at++) {
      let least = values[at] as number;
      if (column > 0) least = Math.min(least, (values[at - 1] as number) + 1);
      if (row > 0) {
        least = Math.min(least, (values[at - width] as number) + 1);
        if (column > 0) least = Math.min(least, (values[at - width - 1] as number) + diagonal);
        if (column < last) least = Math.min(least, (values[at - width + 1] as number) + diagonal);
      }
      values[at] = least;
    }
  }
  for (let row = height - 1, at = width * height - 1; row >= 0; row--) {
    for (let column = last; column >= 0; column--, at--) {
      let least = values[at] as number;
      if (column < last) least = Math.min(least, (values[at + 1] as number) + 1);
      if (row < height - 1) {
        least = Math.min(least, (values[at + width] as number) + 1);
        if (column < last) least = Math.min(least, (values[at + width + 1] as number) + diagonal);
        if (column > 0) least = Math.min(least, (values[at + width - 1] as number) + diagonal);
      }
      values[at] = least;
    }
  }
}

/** Each cell between two shores gets half the room between them, where that is less than what it has. */
function gapsAlong(
  shore: Uint8Array,
  gaps: Float32Array,
  start: number,
  stride: number,
  count: number,
  step: number,
): void {
  let last = -1;
  for (let i = 0, at = start; i < count; i++, at += stride) {
    if (shore[at] === 0) continue;
    if (last >= 0) {
      const half = ((i - last - 1) / 2) * step;
      for (let k = last + 1; k < i; k++) {
        const cell = start + k * stride;
        if (half < (gaps[cell] as number)) gaps[cell] = half;
      }
    }
    last = i;
  }
}

export interface ShorePricesOptions {
  readonly isShore: (column: number, row: number) => boolean;
  /** The ground length of a cell's side. */
  readonly cellM: (row: number) => number;
}

export class ShorePrices {
  private readonly options: ShorePricesOptions;
  /** Null for a block without a shore near it. */
  private readonly blocks = new Map<number, Float32Array | null>();
  private lastKey = Number.NaN;
  private last: Float32Array | null = null;

  constructor(options: ShorePricesOptions) {
    this.options = options;
  }

  /** What a cell costs for its length: 1 in open water, 16 on the shore. */
  at(column: number, row: number): number {
    const x = Math.floor(column / SIDE);
    const y = Math.floor(row / SIDE);
    const key = y * 2 ** 26 + x;
    if (key !== this.lastKey) {
      let block = this.blocks.get(key);
      if (block === undefined) {
        block = this.build(x, y);
        this.blocks.set(key, block);
      }
      this.last = block;
      this.lastKey = key;
    }
    return this.last ? (this.last[(row - y * SIDE) * SIDE + column - x * SIDE] as number) : 1;
  }

  private build(x: number, y: number): Float32Array | null {
    const { isShore, cellM } = this.options;
    const metres = cellM((y + 0.5) * SIDE);
    // A shore beyond the next block's edge still narrows the water here.
    const margin = Math.ceil((2 * NEAR_M) / metres) + 1;
    const side = SIDE + 2 * margin;
    const shore = new Uint8Array(side * side);
    const distance = new Float32Array(side * side).fill(Number.POSITIVE_INFINITY);
    let found = false;
    for (let r = 0, at = 0; r < side; r++) {
      for (let c = 0; c < side; c++, at++) {
        if (!isShore(x * SIDE - margin + c, y * SIDE - margin + r)) continue;
        shore[at] = 1;
        distance[at] = 0;
        found = true;
      }
    }
    if (!found) return null;
    const gaps = new Float32Array(side * side).fill(Number.POSITIVE_INFINITY);
    for (let i = 0; i < side; i++) {
      gapsAlong(shore, gaps, i * side, 1, side, 1);
      gapsAlong(shore, gaps, i, side, side, 1);
      // Diagonals from the top row, and from the left and the right column below it.
      gapsAlong(shore, gaps, i, side + 1, side - i, Math.SQRT2);
      gapsAlong(shore, gaps, i, side - 1, i + 1, Math.SQRT2);
      if (i === 0) continue;
      gapsAlong(shore, gaps, i * side, side + 1, side - i, Math.SQRT2);
      gapsAlong(shore, gaps, i * side + side - 1, side - 1, side - i, Math.SQRT2);
    }
    chamferDistance(distance, side, side);
    const prices = new Float32Array(SIDE * SIDE);
    for (let r = 0; r < SIDE; r++) {
      for (let c = 0; c < SIDE; c++) {
        const at = (r + margin) * side + c + margin;
        const away = Math.max(0, (distance[at] as number) - 0.5) * metres;
        const room = Math.min(NEAR_M, (gaps[at] as number) * metres);
        prices[r * SIDE + c] = room > away ? 1 + MOST * (1 - away / room) ** 2 : 1;
      }
    }
    return prices;
  }
}
