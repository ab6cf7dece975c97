// The depths that a painter reads. They are told apart only where a colour or a line changes: wherever none does, one
// depth stands for all, and most of a chart is never interpolated.

import { usedInt32 } from "../depth/spareArrays.ts";
import { FREE_CLEAR_Q, FREE_E0, FREE_LAND, UNKNOWN } from "../depthCodes.ts";
import { fillBox } from "../field/depthField.ts";
import { FREE_MIN } from "../field/fieldCodes.ts";
import type { MosaicEntry, PainterScratch } from "../field/painterScratch.ts";
import { allWithin, BLOCK_BITS } from "../field/texelBlocks.ts";
import { elevationOf, isPlain, tagged } from "../field/texelCells.ts";
import { marginOf, sampleBox } from "../frame/frameGeometry.ts";
import { type MosaicBox, servingMosaic, texelBoxOf } from "../masks/texelBoxes.ts";
import { firstAbove } from "./crossedCells.ts";

/** Smaller boxes, in pixels a side, are not worth asking about. */
const LEAST = 8;
/** Texels about a cell that can change a value in it: by the shore, and by the curves that contour lines follow. */
const SHORE_REACH = 4;
const CURVE_REACH = 1;

/** Rows of a depth field as a painter needs them. */
export interface PaintedDepths {
  readonly values: Int32Array<ArrayBuffer>;
  /** Where the picture may change: of each box its columns x0 to x1 - 1 and rows y0 to y1 - 1. No line runs elsewhere. */
  readonly boxes: readonly number[];
  /** Whether there is surveyed water or land everywhere. */
  readonly isSurveyed: boolean;
}

/** Each pixel's own depth; `row0` to `row1` - 1 are rows of the field. */
export function allDepths(scratch: PainterScratch, row0: number, row1: number): PaintedDepths {
  const { geo } = scratch.frame;
  const across = geo.width + 2 * marginOf(geo);
  const values = usedInt32(across * (row1 - row0));
  fillBox(scratch, { values, held: null }, { x0: 0, x1: across, y0: row0, y1: row1 }, row0);
  return { values, boxes: [0, across, 0, row1 - row0], isSurveyed: scratch.isSurveyed };
}

/** Depths at which a picture changes, and such distances to land in unsurveyed water, plus one. */
export interface TurningDepths {
  readonly depths: readonly number[];
  readonly distances: readonly number[];
}

/** Ascending texels: between one and the next a picture does not change. */
function turningTexels({ depths, distances }: TurningDepths, shift: number): Int32Array {
  return Int32Array.from([
    UNKNOWN + 1,
    FREE_E0 - FREE_CLEAR_Q + 1,
    ...distances.map((distance) => FREE_E0 + 2 - distance),
    FREE_E0 + 1,
    ...depths.map((depth) => shift + 1 - depth),
    FREE_LAND,
    2 ** 31 - 1,
  ]).sort();
}

export class PlainDepths implements PaintedDepths {
  readonly values: Int32Array<ArrayBuffer>;
  readonly boxes: number[] = [];
  isSurveyed: boolean;
  readonly #scratch: PainterScratch;
  /** The field's width. */
  readonly #across: number;
  /** The field's row that the values begin with. */
  readonly #firstRow: number;
  readonly #turning: Int32Array;
  /** Texels from here on are shoaler than any turning depth. */
  readonly #shoalest: number;
  /** Whether unsurveyed water may be shown as something else. */
  readonly #hasGaps: boolean;

  /** Rows `row0` to `row1` - 1 of the field, its margin counted; the first and the last `unread` may hold anything. */
  constructor(scratch: PainterScratch, row0: number, row1: number, unread: number, turning: TurningDepths) {
    const { geo, data } = scratch.frame;
    this.#scratch = scratch;
    this.#across = geo.width + 2 * marginOf(geo);
    this.#firstRow = row0;
    this.#turning = turningTexels(turning, scratch.shift);
    this.#shoalest = scratch.shift + 1 - Math.min(...turning.depths);
    this.#hasGaps = (data.loading?.length ?? 0) + (data.failed?.length ?? 0) > 0;
    this.isSurveyed = true;
    this.values = usedInt32(this.#across * (row1 - row0));
    this.#fill(0, this.#across, unread, row1 - row0 - unread);
    this.isSurveyed &&= scratch.isSurveyed;
  }

  #fill(x0: number, x1: number, y0: number, y1: number): void {
    const depth = this.#onlyDepth(x0, x1, y0, y1);
    const width = x1 - x0;
    const height = y1 - y0;
    if (depth !== UNKNOWN) {
      if (depth >= FREE_MIN) this.isSurveyed = false;
      for (let row = y0 * this.#across; row < y1 * this.#across; row += this.#across) {
        this.values.fill(depth, row + x0, row + x1);
      }
    } else if (width <= LEAST && height <= LEAST) {
      const row0 = this.#firstRow;
      fillBox(this.#scratch, { values: this.values, held: null }, { x0, x1, y0: row0 + y0, y1: row0 + y1 }, row0);
      this.boxes.push(x0, x1, y0, y1);
    } else if (width > height) {
      const middle = x0 + half(width);
      this.#fill(x0, middle, y0, y1);
      this.#fill(middle, x1, y0, y1);
    } else {
      const middle = y0 + half(height);
      this.#fill(x0, x1, y0, middle);
      this.#fill(x0, x1, middle, y1);
    }
  }

  /** A depth of the box, where the picture is the same for all of them and for the pixels about it; else `UNKNOWN`. */
  #onlyDepth(x0: number, x1: number, y0: number, y1: number): number {
    const { frame, entries, shift, line } = this.#scratch;
    const margin = marginOf(frame.geo);
    const top = this.#firstRow - margin;
    const range = sampleBox(frame.geo, x0 - margin - 1, x1 - margin, top + y0 - 1, top + y1);
    const mosaic = entries[servingMosaic(frame.data, range) ?? -1]?.open();
    const box = mosaic && texelBoxOf(mosaic, range);
    if (!mosaic || !box) return UNKNOWN;
    const texel = mosaic.texels[box.j0 * mosaic.w + box.i0] as number;
    if (texel === UNKNOWN || (texel <= FREE_E0 && this.#hasGaps)) return UNKNOWN;

    const above = firstAbove(this.#turning, texel);
    const from = this.#turning[above - 1] as number;
    // Contour lines are drawn from up to a centimetre less water.
    const to = (this.#turning[above] as number) - (line ? 1 : 0);
    if (!isWithin(mosaic, box, CURVE_REACH, from, to)) return UNKNOWN;
    // The shore bends contour lines too, but never to more water.
    const isBent = !line || from < this.#shoalest;
    const isWet = texel < shift;
    const least = isWet ? UNKNOWN : shift;
    if (isBent && !isWithin(mosaic, box, SHORE_REACH, least, isWet ? shift : 2 ** 31)) return UNKNOWN;
    const depth = shift - elevationOf(texel, shift);
    return isPlain(texel) ? depth : tagged(depth, texel);
  }
}

/** Of a length, in whole boxes of the least size. */
const half = (length: number): number => Math.ceil(length / 2 / LEAST) * LEAST;

/** Whether the texels of a box, and so many about it, are at least `from` and less than `to`. */
function isWithin(
  { blocks }: MosaicEntry,
  { i0, i1, j0, j1 }: MosaicBox,
  reach: number,
  from: number,
  to: number,
): boolean {
  const west = (i0 - reach) >> BLOCK_BITS;
  const east = (i1 + reach) >> BLOCK_BITS;
  return allWithin(blocks, west, east, (j0 - reach) >> BLOCK_BITS, (j1 + reach) >> BLOCK_BITS, from, to);
}
