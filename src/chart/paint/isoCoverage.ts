// How far each pixel lies from the coast and from the contour lines.
import { FREE_MIN, SENTINEL, untagged } from "../field/fieldCodes.ts";
import { NO_LINE } from "../field/sharedNumbers.ts";
import { marginOf } from "../frame/frameGeometry.ts";
import { type CellVisitor, firstAbove, visitCrossedCells } from "./crossedCells.ts";
import { CHUNK_ROWS, type StripFields } from "./stripFields.ts";
import { crossingPoints, segmentDistance2 } from "./strokes.ts";

/** Squared distances of the painted pixels, row by row; `NO_LINE` where none is near. */
export class IsoCoverage implements CellVisitor {
  readonly coast: Int32Array;
  readonly major: Int32Array;
  /** To any contour, major or not. */
  readonly contour: Int32Array;
  /** Whether any line was drawn. */
  drawn = false;
  readonly #strip: StripFields;
  readonly #levels: Int32Array;
  readonly #isMajor: Int32Array;
  readonly #reach: number;
  readonly #width: number;
  readonly #margin: number;
  readonly #points = new Int32Array(8);
  /** Which lines are looked for in the field at hand. */
  #coasts = false;
  #contours = false;
  /** The painted rows, as rows of the field. */
  #top = 0;
  #bottom = 0;

  constructor(strip: StripFields) {
    const { geo, paint } = strip.frame;
    this.#strip = strip;
    this.#levels = Int32Array.from(paint.lines);
    this.#isMajor = Int32Array.from(paint.linesMajor);
    this.#reach = paint.isoR;
    this.#width = geo.width;
    this.#margin = marginOf(geo);
    const pixels = geo.width * CHUNK_ROWS;
    this.coast = new Int32Array(pixels);
    this.major = new Int32Array(pixels);
    this.contour = new Int32Array(pixels);
  }

  /** Measures the frame's rows `row0` to `row1` - 1, at most `CHUNK_ROWS`. */
  measure(row0: number, row1: number): void {
    this.coast.fill(NO_LINE);
    this.major.fill(NO_LINE);
    this.contour.fill(NO_LINE);
    this.drawn = false;
    const { field, lineField, fieldRow0 } = this.#strip;
    this.#top = row0 + this.#margin - fieldRow0;
    this.#bottom = row1 + this.#margin - fieldRow0;
    const isOne = field === lineField;
    this.#scan(field, true, isOne);
    if (!isOne) this.#scan(lineField, false, true);
  }

  #scan(field: Int32Array, coasts: boolean, contours: boolean): void {
    this.#coasts = coasts;
    this.#contours = contours;
    const across = this.#width + 2 * this.#margin;
    const levels = [SENTINEL, ...(coasts ? [1] : []), ...(contours ? this.#levels : []), FREE_MIN];
    const range = {
      across,
      firstCol: Math.max(0, this.#margin - this.#reach),
      lastCol: Math.min(across - 2, this.#width + this.#margin + this.#reach - 2),
      firstRow: Math.max(0, this.#top - this.#reach),
      lastRow: Math.min(field.length / across - 2, this.#bottom + this.#reach - 2),
    };
    visitCrossedCells(field, range, Int32Array.from(levels), this);
  }

  /** Draws the lines that cross one cell. Unsurveyed water has a coast, but no contours. */
  cell(nwValue: number, neValue: number, seValue: number, swValue: number, col: number, row: number): void {
    if (Math.min(nwValue, neValue, seValue, swValue) < SENTINEL) return;
    const isFree = Math.max(nwValue, neValue, seValue, swValue) >= FREE_MIN;
    const nw = untagged(nwValue);
    const ne = untagged(neValue);
    const se = untagged(seValue);
    const sw = untagged(swValue);
    const least = Math.min(nw, ne, se, sw);
    const greatest = Math.max(nw, ne, se, sw);
    if (this.#coasts && least < 1 && greatest >= 1) {
      this.#lines(crossingPoints(nw, ne, se, sw, 1, this.#points), col, row, this.coast, null);
    }
    if (!this.#contours || isFree) return;
    const levels = this.#levels;
    for (let k = firstAbove(levels, least); k < levels.length && (levels[k] as number) <= greatest; k += 1) {
      const count = crossingPoints(nw, ne, se, sw, levels[k] as number, this.#points);
      this.#lines(count, col, row, this.contour, this.#isMajor[k] === 1 ? this.major : null);
    }
  }

  #lines(count: number, col: number, row: number, near: Int32Array, alsoNear: Int32Array | null): void {
    this.drawn = true;
    for (let p = 0; p < 2 * count; p += 4) this.#line(p, col, row, near, alsoNear);
  }

  /** Notes the distance of every pixel that the line from point `p` to the next can reach. */
  #line(p: number, col: number, row: number, near: Int32Array, alsoNear: Int32Array | null): void {
    const points = this.#points;
    const x = points[p] as number;
    const y = points[p + 1] as number;
    const dx = (points[p + 2] as number) - x;
    const dy = (points[p + 3] as number) - y;
    const length2 = dx * dx + dy * dy;
    const adx = Math.abs(dx);
    const ady = Math.abs(dy);
    const firstCol = Math.max(this.#margin, col - this.#reach + 1);
    const lastCol = Math.min(this.#margin + this.#width - 1, col + this.#reach);
    const lastRow = Math.min(this.#bottom - 1, row + this.#reach);
    for (let r = Math.max(this.#top, row - this.#reach + 1); r <= lastRow; r += 1) {
      const py = y - (r - row) * 256;
      const start = (r - this.#top) * this.#width - this.#margin;
      for (let c = firstCol; c <= lastCol; c += 1) {
        const distance2 = segmentDistance2(x - (c - col) * 256, py, dx, dy, length2, adx, ady);
        if (distance2 < (near[start + c] as number)) near[start + c] = distance2;
        if (alsoNear && distance2 < (alsoNear[start + c] as number)) alsoNear[start + c] = distance2;
      }
    }
  }
}
