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
  const { frame, field, fieldRow0, out, outRow0 } = strip;
  const { geo, paint } = frame;
  const margin = marginOf(geo);
  const across = geo.width + 2 * margin;
  const ground = new GroundFill(frame, row0, row1);
  const near = new IsoCoverage(strip);
  const inks = new Inks(paint);
  const seams = paint.seamR > 0 ? new Seams(strip) : null;
  const dashed = new Uint8Array(geo.width);
  for (let chunk = row0; chunk < row1; chunk += CHUNK_ROWS) {
    const end = Math.min(row1, chunk + CHUNK_ROWS);
    near.measure(chunk, end);
    for (let y = chunk; y < end; y += 1) {
      const from = (y + margin - fieldRow0) * across + margin;
      const to = (y - outRow0) * geo.width;
      ground.row(field, from, out, to, y);
      const hasDashes = seams?.row(y, dashed) === true;
      if (!near.drawn && !hasDashes) continue;
      const first = (y - chunk) * geo.width;
      for (let x = 0; x < geo.width; x += 1) {
        const coast2 = near.coast[first + x] as number;
        const contour2 = near.contour[first + x] as number;
        const isDash = hasDashes && dashed[x] === 1;
        // A pixel without depth takes no line.
        if ((coast2 === NO_LINE && contour2 === NO_LINE && !isDash) || (field[from + x] as number) < SENTINEL) continue;
        out[to + x] = inks.over(out[to + x] as number, coast2, near.major[first + x] as number, contour2, isDash);
      }
    }
  }
}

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

  over(ground: Packed, coast2: number, major2: number, contour2: number, isDash: boolean): Packed {
    const { casing8, hw8 } = this.#paint;
    const toCoast = distanceOf(coast2);
    const toMajor = distanceOf(major2);
    const toContour = distanceOf(contour2);
    let base = ground;
    if (casing8 > 0) {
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
    return isDash ? strokeOver(this.#major, SEAM_COVERAGE, base) : base;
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
    this.#free = Uint8Array.from({ length: strip.field.length / across }, (_, row) =>
      hasFree(strip.field, row * across, across) ? 1 : 0,
    );
  }

  /** Marks the dashes of row `y` with 1; false where the row has none. */
  row(y: number, dashed: Uint8Array): boolean {
    const { frame, field, fieldRow0 } = this.#strip;
    const { geo } = frame;
    const { seamR } = frame.paint;
    const margin = marginOf(geo);
    const across = geo.width + 2 * margin;
    const fieldRow = y + margin - fieldRow0;
    if (!this.#free.subarray(Math.max(0, fieldRow - seamR), fieldRow + seamR + 1).includes(1)) return false;
    const { period, on, phaseX, phaseY } = this.#dashes;
    const [x0, y0] = samplePos(geo, 0, y);
    let hasDashes = false;
    for (let x = 0; x < geo.width; x += 1) {
      dashed[x] = 0;
      const at = fieldRow * across + margin + x;
      const value = field[at] as number;
      if (value <= 0 || value >= FREE_MIN) continue;
      const seam = seamAt(field, at, across, seamR);
      if (seam === NO_SEAM) continue;
      const runsAlongX = seam === SEAM_BELOW ? Math.abs(geo.a) >= Math.abs(geo.c) : Math.abs(geo.b) >= Math.abs(geo.d);
      const place = runsAlongX ? x0 + geo.a * x + phaseX : y0 + geo.c * x + phaseY;
      if (place % period >= on) continue;
      dashed[x] = 1;
      hasDashes = true;
    }
    return hasDashes;
  }
}

function hasFree(field: Int32Array, from: number, length: number): boolean {
  for (let at = from; at < from + length; at += 1) if (isFree(field[at] as number)) return true;
  return false;
}
