// The standard look: filled depth classes under a coast and contours of exact width, and a dashed seam where surveyed
// water ends.
import { FREE_MIN, SENTINEL } from "../field/fieldCodes.ts";
import { NO_LINE, SEAM_COVERAGE } from "../field/sharedNumbers.ts";
import { marginOf, samplePos } from "../frame/frameGeometry.ts";
import type { PaintRecord } from "../style/paintRecord.ts";
import { GroundFill } from "./groundFill.ts";
import { IsoCoverage } from "./isoCoverage.ts";
import { isFree, NO_SEAM, SEAM_BELOW, type SeamDashes, seamAt, seamDashes } from "./seamDashes.ts";
import { CHUNK_ROWS, type StripFields } from "./stripFields.ts";
import { isqrt, lineCoverage, type Packed, packed, strokeOver } from "./strokes.ts";

/** Paints the frame's rows `row0` to `row1` - 1. */
export function standardPainter(strip: StripFields, row0: number, row1: number): void {
  const { frame, field, lineField, fieldRow0, out, outRow0 } = strip;
  const { geo, paint } = frame;
  const margin = marginOf(geo);
  const across = geo.width + 2 * margin;
  const ground = new GroundFill(frame, row0, row1);
  const near = new IsoCoverage(strip);
  const inks = new Inks(paint);
  const seams = paint.seamR > 0 && !field.isSurveyed ? new Seams(strip) : null;
  // Within a chunk the order matters: distances are measured first, then the ground is filled and
  // dashes are added to `near`, and last the lines are blended over the finished ground.
  for (let chunk = row0; chunk < row1; chunk += CHUNK_ROWS) {
    const end = Math.min(row1, chunk + CHUNK_ROWS);
    near.measure(chunk, end);
    for (let y = chunk; y < end; y += 1) {
      // Index of the row's first painted pixel in the field. With width 256, margin 4 and
      // `fieldRow0` 128, row 130 begins at 6 * 264 + 4 = 1588.
      const from = (y + margin - fieldRow0) * across + margin;
      ground.row(field.values, lineField.values, from, out, (y - outRow0) * geo.width, y);
      seams?.row(y, near, (y - chunk) * geo.width);
    }
    // Pixels in `near` are counted from the chunk's first row, those of `out` from the strip's;
    // this is the difference.
    const to = (chunk - outRow0) * geo.width;
    for (let n = 0; n < near.inkedCount; n += 1) {
      const at = near.inked[n] as number;
      // A pixel without depth takes no line.
      if ((field.values[near.fieldIndex(at)] as number) < SENTINEL) continue;
      out[to + at] = inks.over(out[to + at] as number, near, at);
    }
  }
  near.close();
}

/**
 * No line becomes -1, which no real distance can be, so that it stays apart from 0, a pixel right
 * on the line.
 */
const distanceOf = (distance2: number): number => (distance2 === NO_LINE ? -1 : isqrt(distance2));

/** Draws at most one line over a pixel, and the dark casing that lines have over imagery. */
class Inks {
  readonly #paint: PaintRecord;
  readonly #coast: Packed;
  readonly #major: Packed;
  readonly #minor: Packed;
  readonly #casing: Packed;

  constructor(paint: PaintRecord) {
    this.#paint = paint;
    this.#coast = packed(paint.coast);
    this.#major = packed(paint.major);
    this.#minor = packed(paint.minor);
    this.#casing = packed(paint.casing);
  }

  /**
   * The first line with any coverage wins, in the order coast, major, minor, dash. A pixel at the
   * faint edge of the coast therefore takes no contour, and colours of two lines never mix.
   */
  over(ground: Packed, near: IsoCoverage, pixel: number): Packed {
    const { casing8, hw8 } = this.#paint;
    const toCoast = distanceOf(near.coast[pixel] as number);
    const toMajor = distanceOf(near.major[pixel] as number);
    const toContour = distanceOf(near.contour[pixel] as number);
    let base = ground;
    if (casing8 > 0) {
      // The greatest coverage, not the sum, so that the casing is laid once where lines meet. Each
      // half width grows by `casing8`: 12 with a casing of 8 is asked for as 20.
      const coverage = Math.max(
        lineCoverage(toCoast, hw8[0] + casing8),
        lineCoverage(toMajor, hw8[1] + casing8),
        lineCoverage(toContour, hw8[2] + casing8),
      );
      base = strokeOver(this.#casing, coverage, base);
    }
    const coast = lineCoverage(toCoast, hw8[0]);
    if (coast > 0) return strokeOver(this.#coast, coast, base);
    const major = lineCoverage(toMajor, hw8[1]);
    if (major > 0) return strokeOver(this.#major, major, base);
    const minor = lineCoverage(toContour, hw8[2]);
    if (minor > 0) return strokeOver(this.#minor, minor, base);
    return near.dashes[pixel] === 1 ? strokeOver(this.#major, SEAM_COVERAGE, base) : base;
  }
}

/** Finds the pixels of surveyed water that carry a dash of the seam. */
class Seams {
  readonly #strip: StripFields;
  /** For each row of the field whether it has unsurveyed water: most have none, and need no search. */
  readonly #free: Uint8Array;
  readonly #dashes: SeamDashes;

  constructor(strip: StripFields) {
    this.#strip = strip;
    const { geo, data, paint } = strip.frame;
    this.#dashes = seamDashes(geo, data, paint);
    const across = geo.width + 2 * marginOf(geo);
    // The outermost rows may hold anything and so get either mark, but `row` looks no further than
    // `seamR` rows from a painted one, and those are filled.
    this.#free = Uint8Array.from({ length: strip.field.values.length / across }, (_, row) =>
      hasFree(strip.field.values, row * across, across) ? 1 : 0,
    );
  }

  /** Adds the dashes of row `y`, of which `first` is the first painted pixel. */
  row(y: number, near: IsoCoverage, first: number): void {
    const { frame, fieldRow0 } = this.#strip;
    const { values: field } = this.#strip.field;
    const { geo } = frame;
    const { seamR } = frame.paint;
    const margin = marginOf(geo);
    const across = geo.width + 2 * margin;
    const fieldRow = y + margin - fieldRow0;
    // A dash needs unsurveyed water within `seamR` rows: for field row 6 and a reach of 2, rows 4
    // to 8 are looked at. The start is held at 0 because `subarray` counts a negative one from the
    // end.
    if (!this.#free.subarray(Math.max(0, fieldRow - seamR), fieldRow + seamR + 1).includes(1)) return;
    const { period, on, phaseX, phaseY } = this.#dashes;
    const [x0, y0] = samplePos(geo, 0, y);
    for (let x = 0; x < geo.width; x += 1) {
      const at = fieldRow * across + margin + x;
      const value = field[at] as number;
      // Only surveyed water carries dashes; land, pixels without depth and the unsurveyed side are
      // passed over.
      if (value <= 0 || value >= FREE_MIN) continue;
      const seam = seamAt(field, at, across, seamR);
      if (seam === NO_SEAM) continue;
      // A seam above or below runs along the picture's rows, where a step moves by (a, c); one
      // beside runs along its columns, by (b, d). Dashes are counted on the axis that changes
      // more. With b and c zero that is x for the first and y for the second; counted on the
      // other, the place would stand still and the seam be all dash or all gap.
      const runsAlongX = seam === SEAM_BELOW ? Math.abs(geo.a) >= Math.abs(geo.c) : Math.abs(geo.b) >= Math.abs(geo.d);
      const place = runsAlongX ? x0 + geo.a * x + phaseX : y0 + geo.c * x + phaseY;
      if (place % period < on) near.addDash(first + x);
    }
  }
}

/**
 * Stops at the first hit; a row is searched here once, so that `row` can skip whole rows far from
 * any seam.
 */
function hasFree(field: Int32Array, from: number, length: number): boolean {
  for (let at = from; at < from + length; at += 1) if (isFree(field[at] as number)) return true;
  return false;
}
