// How far each pixel lies from the coast and from the contour lines.
import { letArraysGo, usedInt32 } from "../depth/spareArrays.ts";
import { NO_LINE } from "../field/sharedNumbers.ts";
import { CellLines } from "./cellLines.ts";
import { CHUNK_ROWS, type StripFields } from "./stripFields.ts";
import { segmentDistance2 } from "./strokes.ts";

/** Squared distances of the painted pixels, row by row; `NO_LINE` where none is near. */
export class IsoCoverage extends CellLines {
  readonly coast: Int32Array;
  readonly major: Int32Array;
  /** To any contour, major or not. */
  readonly contour: Int32Array;
  /** 1 for a dash of the seam. */
  readonly dashes: Uint8Array;
  /** The pixels that a line came near or a dash covers, each once; the first `inkedCount` count. */
  readonly inked: Int32Array;
  inkedCount = 0;
  readonly #isMajor: Int32Array;
  readonly #reach: number;

  constructor(strip: StripFields) {
    const { geo, paint } = strip.frame;
    super(strip, paint.lines, paint.isoR);
    this.#isMajor = Int32Array.from(paint.linesMajor);
    this.#reach = paint.isoR;
    const pixels = geo.width * CHUNK_ROWS;
    this.coast = usedInt32(pixels).fill(NO_LINE);
    this.major = usedInt32(pixels).fill(NO_LINE);
    this.contour = usedInt32(pixels).fill(NO_LINE);
    this.dashes = new Uint8Array(pixels);
    this.inked = usedInt32(pixels);
  }

  /** Measures the frame's rows `row0` to `row1` - 1, at most `CHUNK_ROWS`. */
  measure(row0: number, row1: number): void {
    for (let n = 0; n < this.inkedCount; n += 1) {
      const at = this.inked[n] as number;
      this.coast[at] = NO_LINE;
      this.major[at] = NO_LINE;
      this.contour[at] = NO_LINE;
      this.dashes[at] = 0;
    }
    this.inkedCount = 0;
    this.findLines(row0, row1);
  }

  /** Leaves its memory to others. */
  close(): void {
    letArraysGo([this.coast, this.major, this.contour, this.inked]);
  }

  addDash(pixel: number): void {
    this.#touch(pixel);
    this.dashes[pixel] = 1;
  }

  #touch(pixel: number): void {
    if (this.coast[pixel] !== NO_LINE || this.contour[pixel] !== NO_LINE) return;
    this.inked[this.inkedCount] = pixel;
    this.inkedCount += 1;
  }

  protected coastLines(count: number, col: number, row: number): void {
    this.#lines(count, col, row, this.coast, null);
  }

  protected contourLines(count: number, col: number, row: number, k: number): void {
    this.#lines(count, col, row, this.contour, this.#isMajor[k] === 1 ? this.major : null);
  }

  #lines(count: number, col: number, row: number, near: Int32Array, alsoNear: Int32Array | null): void {
    for (let p = 0; p < 2 * count; p += 4) this.#line(p, col, row, near, alsoNear);
  }

  /** Notes the distance of every pixel that the line from point `p` to the next can reach. */
  #line(p: number, col: number, row: number, near: Int32Array, alsoNear: Int32Array | null): void {
    const points = this.points;
    const x = points[p] as number;
    const y = points[p + 1] as number;
    const dx = (points[p + 2] as number) - x;
    const dy = (points[p + 3] as number) - y;
    const length2 = dx * dx + dy * dy;
    const adx = Math.abs(dx);
    const ady = Math.abs(dy);
    const firstCol = Math.max(this.margin, col - this.#reach + 1);
    const lastCol = Math.min(this.margin + this.width - 1, col + this.#reach);
    const lastRow = Math.min(this.bottom - 1, row + this.#reach);
    for (let r = Math.max(this.top, row - this.#reach + 1); r <= lastRow; r += 1) {
      const py = y - (r - row) * 256;
      const start = (r - this.top) * this.width - this.margin;
      for (let c = firstCol; c <= lastCol; c += 1) {
        const distance2 = segmentDistance2(x - (c - col) * 256, py, dx, dy, length2, adx, ady);
        if (distance2 < (near[start + c] as number)) {
          this.#touch(start + c);
          near[start + c] = distance2;
        }
        if (alsoNear && distance2 < (alsoNear[start + c] as number)) alsoNear[start + c] = distance2;
      }
    }
  }
}
