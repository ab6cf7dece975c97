// The coverage of each pixel by the inked lines of the engraved look.
import { emptyUint16, letArraysGo, usedInt32 } from "../depth/spareArrays.ts";
import { CLEAR_MIN, FREE_OFF, SENTINEL, untagged } from "../field/fieldCodes.ts";
import { NO_LINE } from "../field/sharedNumbers.ts";
import type { EngravedPaint } from "../style/paintRecord.ts";
import { CellLines } from "./cellLines.ts";
import type { PaintedDepths } from "./plainDepths.ts";
import { CHUNK_ROWS, type StripFields } from "./stripFields.ts";
import { crossingPoints, isqrt, lineCoverage, segmentDistance2 } from "./strokes.ts";
import { waterLevels } from "./waterLines.ts";

/** A line reaches the pixels so many columns and rows about its cell. */
const REACH = 2;

/** Lines across cells: for each its cell, its start from the cell's corner, and how far it runs. */
class Segments {
  /**
   * Room for 256 lines of six numbers each at first, which is 1536 numbers.
   */
  data = new Int32Array(6 * 256);
  /**
   * Counts numbers, not lines, so three lines make 18. Setting it to 0 empties the list but keeps
   * the grown array for the next rows.
   */
  length = 0;

  add(col: number, row: number, points: Int32Array, p: number): void {
    // Length and capacity are both multiples of 6, so the test for equality catches a full array
    // before a line is half written. Capacity goes from 1536 to 3072 and so on.
    if (this.length === this.data.length) {
      const larger = new Int32Array(2 * this.length);
      larger.set(this.data);
      this.data = larger;
    }
    const { data, length } = this;
    const x = points[p] as number;
    const y = points[p + 1] as number;
    data[length] = col;
    data[length + 1] = row;
    data[length + 2] = x;
    data[length + 3] = y;
    data[length + 4] = (points[p + 2] as number) - x;
    data[length + 5] = (points[p + 3] as number) - y;
    this.length = length + 6;
  }
}

export class EngravedLines extends CellLines {
  /** 0 to 256 for each painted pixel, row by row. */
  readonly coast: Uint16Array;
  readonly water: Uint16Array;
  /**
   * A major contour is noted here and in `minor` as well, with the half width of each. The painter
   * looks at `major` first.
   */
  readonly major: Uint16Array;
  readonly minor: Uint16Array;
  /** The pixels that a line came near, each once; the first `inkedCount` count. */
  readonly inked: Int32Array;
  inkedCount = 0;

  readonly #eng: EngravedPaint;
  /** The ring's points as steps in the field. */
  readonly #ring: Int32Array;
  readonly #waterLevels: readonly number[];
  readonly #coastSegments = new Segments();
  readonly #contourSegments: readonly Segments[];
  readonly #waterSegments: readonly Segments[];
  /** Squared distances to the lines at hand, and the pixels that they reached. */
  readonly #near: Int32Array;
  /**
   * The first `#reachedCount` count, and for one pass over one list of segments; `inked` gathers
   * the pixels of all passes.
   */
  readonly #reached: Int32Array;
  #reachedCount = 0;
  readonly #isInked: Uint8Array;

  constructor(strip: StripFields, eng: EngravedPaint) {
    const { geo } = strip.frame;
    // Worked out in a local first, since `super` needs the levels and no field can be set before
    // it has run.
    const water = waterLevels(geo, eng);
    // The scan compares values that still bear the mark of unsurveyed water, so each distance is
    // raised by `FREE_OFF` here. `freeCell` gets its depths without the mark and compares them
    // with the plain levels.
    super(strip, eng.levels, REACH, [
      ...water.filter((level) => level > 0).map((level) => level + FREE_OFF),
      CLEAR_MIN,
    ]);
    const pixels = geo.width * CHUNK_ROWS;
    this.coast = emptyUint16(pixels);
    this.water = emptyUint16(pixels);
    this.major = emptyUint16(pixels);
    this.minor = emptyUint16(pixels);
    this.inked = usedInt32(pixels);
    this.#isInked = new Uint8Array(pixels);
    // Between passes each entry must be `NO_LINE`, because `#reach` takes that value to mean that
    // the pixel is new to the pass.
    this.#near = usedInt32(pixels).fill(NO_LINE);
    this.#reached = usedInt32(pixels);
    this.#eng = eng;
    this.#ring = Int32Array.from({ length: eng.ring.length / 2 }, (_, k) => {
      const [dx = 0, dy = 0] = eng.ring.slice(2 * k, 2 * k + 2);
      // A step of `dy` rows and `dx` columns as one offset: with a field 200 wide, 2 rows down and
      // 1 column left is 399. It needs `across`, which `super` has set.
      return dy * this.across + dx;
    });
    this.#waterLevels = water;
    this.#contourSegments = eng.levels.map(() => new Segments());
    this.#waterSegments = this.#waterLevels.map(() => new Segments());
  }

  /** Leaves its memory to others. */
  close(): void {
    // The caller must not read the coverages after this, as the arrays may then serve someone
    // else. `#isInked` was not taken from the spare arrays and is not handed over.
    letArraysGo([this.coast, this.water, this.major, this.minor, this.inked, this.#near, this.#reached]);
  }

  /** Covers the frame's rows `row0` to `row1` - 1, at most `CHUNK_ROWS`. */
  measure(row0: number, row1: number): void {
    // Forgetting comes first, as it needs the old `inked` list; the lines must then all be found
    // before inking, which reads the segments and the rows set by `findLines`.
    this.#forget();
    this.findLines(row0, row1);
    this.#inkCoast();
    this.#contourSegments.forEach((segments, k) => {
      this.#inkContour(segments, k);
    });
    this.#waterSegments.forEach((segments, k) => {
      this.#inkWater(segments, k);
    });
  }

  #forget(): void {
    // Clearing the listed pixels is enough: coverage is written just for reached pixels, and
    // `#touch` lists each of those.
    for (let n = 0; n < this.inkedCount; n += 1) {
      const at = this.inked[n] as number;
      this.coast[at] = 0;
      this.water[at] = 0;
      this.major[at] = 0;
      this.minor[at] = 0;
      this.#isInked[at] = 0;
    }
    this.inkedCount = 0;
    for (const segments of [this.#coastSegments, ...this.#contourSegments, ...this.#waterSegments]) segments.length = 0;
  }

  protected coastLines(count: number, col: number, row: number): void {
    this.#file(this.#coastSegments, count, col, row);
  }

  protected contourLines(count: number, col: number, row: number, k: number): void {
    this.#file(this.#contourSegments[k], count, col, row);
  }

  protected override freeCell(nw: number, ne: number, se: number, sw: number, col: number, row: number): void {
    // `crossingPoints` writes into the one shared `points` array, so the lines of a level are
    // filed before the next level is looked at.
    this.#waterLevels.forEach((level, k) => {
      this.#file(this.#waterSegments[k], crossingPoints(nw, ne, se, sw, level, this.points), col, row);
    });
  }

  #file(segments: Segments | undefined, count: number, col: number, row: number): void {
    // Two points make a line of four numbers: a count of 4 gives lines at `p` = 0 and 4, a count
    // of 0 gives none.
    for (let p = 0; p < 2 * count; p += 4) segments?.add(col, row, this.points, p);
  }

  #inkCoast(): void {
    this.#reach(this.#coastSegments);
    for (let n = 0; n < this.#reachedCount; n += 1) {
      const at = this.#reached[n] as number;
      // Plain assignment will do, as the coast has a single pass and a pixel is reached once in
      // it. Unlike the other lines, it is not tested against the ring.
      this.coast[at] = lineCoverage(this.#distance(at), this.#eng.hw8[0]);
    }
  }

  #inkContour(segments: Segments, k: number): void {
    const { hw8, major: majors } = this.#eng;
    const level = this.levels[k] as number;
    this.#reach(segments);
    for (let n = 0; n < this.#reachedCount; n += 1) {
      const at = this.#reached[n] as number;
      // Read before any `continue`, because reading also resets the distance. A pixel skipped
      // without it would bring this contour's distance into the next pass.
      const distance = this.#distance(at);
      const major = majors[k] === 1 ? lineCoverage(distance, hw8[1]) : 0;
      const minor = lineCoverage(distance, hw8[2]);
      // The cheap test goes first: where neither coverage would grow, the walk round the ring is
      // spared.
      if (major <= (this.major[at] as number) && minor <= (this.minor[at] as number)) continue;
      if (!this.#isParted(this.strip.lineField, at, level, false)) continue;
      this.major[at] = Math.max(major, this.major[at] as number);
      this.minor[at] = Math.max(minor, this.minor[at] as number);
    }
  }

  #inkWater(segments: Segments, k: number): void {
    const { hwWater, waterFade } = this.#eng;
    const level = this.#waterLevels[k] as number;
    this.#reach(segments);
    for (let n = 0; n < this.#reachedCount; n += 1) {
      const at = this.#reached[n] as number;
      // Scales by the line's fade in 256ths, rounded to the nearest: coverage 256 with a fade of
      // 128 gives (32768 + 128) >> 8 = 128.
      const coverage = (lineCoverage(this.#distance(at), hwWater) * (waterFade[k] as number) + 128) >> 8;
      if (coverage <= (this.water[at] as number)) continue;
      if (this.#isParted(this.strip.field, at, level, true)) this.water[at] = coverage;
    }
  }

  /** Whether the line parts deeper from shoaler water in the ring about a pixel, or meets the end of the data there. */
  #isParted({ values }: PaintedDepths, pixel: number, level: number, untag: boolean): boolean {
    const centre = this.fieldIndex(pixel);
    let isAbove = false;
    let isBelow = false;
    for (let k = 0; k < this.#ring.length; k += 1) {
      const value = values[centre + (this.#ring[k] as number)] as number;
      if (value < SENTINEL) return true;
      if ((untag ? untagged(value) : value) >= level) isAbove = true;
      else isBelow = true;
    }
    // With all of the ring on one side there is no ink, so a shoal that fits inside the ring
    // leaves no contour.
    return isAbove && isBelow;
  }

  /** The distance of a reached pixel, which is forgotten with it. */
  #distance(pixel: number): number {
    const distance = isqrt(this.#near[pixel] as number);
    this.#near[pixel] = NO_LINE;
    return distance;
  }

  /** Measures how far the pixels about some lines lie from the nearest of them. */
  #reach({ data, length }: Segments): void {
    this.#reachedCount = 0;
    const near = this.#near;
    for (let n = 0; n < length; n += 6) {
      const col = data[n] as number;
      const row = data[n + 1] as number;
      const x = data[n + 2] as number;
      const y = data[n + 3] as number;
      const dx = data[n + 4] as number;
      const dy = data[n + 5] as number;
      const length2 = dx * dx + dy * dy;
      const adx = Math.abs(dx);
      const ady = Math.abs(dy);
      // The cell lies between columns `col` and `col` + 1, so a reach of 2 covers `col` - 1 to
      // `col` + 2, cut to the painted pixels.
      const firstCol = Math.max(this.margin, col - REACH + 1);
      const lastCol = Math.min(this.margin + this.width - 1, col + REACH);
      const lastRow = Math.min(this.bottom - 1, row + REACH);
      for (let r = Math.max(this.top, row - REACH + 1); r <= lastRow; r += 1) {
        // Moves the start of the line so that the pixel is the origin: a start at 64 lies at 64 -
        // 512 = -448 from the pixel two columns on.
        const py = y - (r - row) * 256;
        const start = (r - this.top) * this.width - this.margin;
        for (let c = firstCol; c <= lastCol; c += 1) {
          const distance2 = segmentDistance2(x - (c - col) * 256, py, dx, dy, length2, adx, ady);
          const before = near[start + c] as number;
          if (distance2 >= before) continue;
          // Must come before the new distance is stored, while `NO_LINE` still shows that the
          // pixel is new; this keeps `#reached` free of duplicates.
          if (before === NO_LINE) this.#touch(start + c);
          near[start + c] = distance2;
        }
      }
    }
  }

  #touch(pixel: number): void {
    this.#reached[this.#reachedCount] = pixel;
    this.#reachedCount += 1;
    // Several lines may reach a pixel in separate passes, but `inked` must name it once, or the
    // painter would lay ink on it twice.
    if (this.#isInked[pixel] === 1) return;
    this.#isInked[pixel] = 1;
    this.inked[this.inkedCount] = pixel;
    this.inkedCount += 1;
  }
}
