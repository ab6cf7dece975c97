// Cuts lines into pencil strokes whose breaks follow the contours of the hill.
import { HACHURE, lineWidth, strokeInk, strokeWidth } from "./pencil.ts";
import { FIELD_ORIGIN } from "./plateGrid.ts";
import type { SlopeField } from "./slopeField.ts";
import type { StrokeLines } from "./strokeLines.ts";

/** Numbers to a stroke: both ends in pixels from the block's corner, width and ink. */
export const STROKE_NUMBERS = 6;

const ROW_PX = HACHURE.ROW * HACHURE.SEP;
const LONGEST_PX = 1.5 * ROW_PX;
const SEAM_PX = HACHURE.SEAM * HACHURE.SEP;
const SHORTEST_PX = HACHURE.PIECE_MIN * HACHURE.SEP;
/** What remains of a line is no stroke of its own below this. */
const REST_PX = 1;
/** Strokes may break at the contours of each of these steps, in plate pixels of height. */
const LEVEL_STEPS = Float64Array.from({ length: 11 }, (_, j) => 16 / 2 ** j);

/** One line as seen from the side: how far along it each point lies, and how high, never rising again. */
class Profile {
  length = 0;
  points: Float32Array = new Float32Array();
  private along = new Float64Array(1024);
  private heights = new Float64Array(1024);
  private count = 0;

  take(points: Float32Array, field: SlopeField): void {
    const count = points.length / 2;
    if (count > this.along.length) {
      this.along = new Float64Array(2 * count);
      this.heights = new Float64Array(2 * count);
    }
    this.points = points;
    this.count = count;
    let length = 0;
    let lowest = Number.POSITIVE_INFINITY;
    for (let i = 0; i < count; i += 1) {
      const x = points[2 * i] as number;
      const y = points[2 * i + 1] as number;
      if (i > 0) length += Math.hypot(x - (points[2 * i - 2] as number), y - (points[2 * i - 1] as number));
      lowest = Math.min(lowest, field.heightAt(x, y));
      this.along[i] = length;
      this.heights[i] = lowest;
    }
    this.length = length;
  }

  /** The last point at or before a place along the line, from a known earlier one on. */
  pointBefore(at: number, from: number): number {
    let i = from;
    while (i < this.count - 2 && (this.along[i + 1] as number) <= at) i += 1;
    return i;
  }

  /** How far a place lies behind point `i`, as a share of the way to the next. */
  private share(i: number, at: number): number {
    const from = this.along[i] as number;
    const way = (this.along[i + 1] as number) - from;
    return way > 0 ? Math.min(1, (at - from) / way) : 0;
  }

  heightAt(i: number, at: number): number {
    const from = this.heights[i] as number;
    return from + ((this.heights[i + 1] as number) - from) * this.share(i, at);
  }

  /** `axis`: 0 for x, 1 for y. */
  placeAt(i: number, at: number, axis: 0 | 1): number {
    const from = this.points[2 * i + axis] as number;
    return from + ((this.points[2 * i + 2 + axis] as number) - from) * this.share(i, at);
  }

  /**
   * Where the next stroke best ends: at the contour whose distance comes closest to a row's length. Contours of finer
   * steps come first on the way down.
   */
  nextBreak(at: number, from: number, height: number): number | undefined {
    let best: number | undefined;
    let bestOff = Number.POSITIVE_INFINITY;
    let i = from;
    for (let j = LEVEL_STEPS.length - 1; j >= 0; j -= 1) {
      const step = LEVEL_STEPS[j] as number;
      const level = (Math.ceil(height / step - 1e-9) - 1) * step;
      while (i < this.count - 1 && (this.heights[i + 1] as number) > level) {
        i += 1;
        // Nothing farther away comes closer to a row's length.
        if (Math.log(((this.along[i] as number) - at) / ROW_PX) > bestOff) return best;
      }
      if (i >= this.count - 1) return best;
      const above = this.heights[i] as number;
      const drop = above - (this.heights[i + 1] as number);
      const way = (this.along[i + 1] as number) - (this.along[i] as number);
      const reached = (this.along[i] as number) + (drop > 0 ? Math.max(0, (above - level) / drop) * way : 0);
      if (reached <= at) continue;
      const off = Math.abs(Math.log((reached - at) / ROW_PX));
      if (off > bestOff) continue;
      bestOff = off;
      best = reached;
    }
    return best;
  }
}

class StrokeList {
  private numbers = new Float32Array(STROKE_NUMBERS * 4096);
  private used = 0;

  add(x0: number, y0: number, x1: number, y1: number, width: number, ink: number): void {
    if (this.used === this.numbers.length) {
      const more = new Float32Array(2 * this.used);
      more.set(this.numbers);
      this.numbers = more;
    }
    const { numbers, used } = this;
    numbers[used] = x0;
    numbers[used + 1] = y0;
    numbers[used + 2] = x1;
    numbers[used + 3] = y1;
    numbers[used + 4] = width;
    numbers[used + 5] = ink;
    this.used += STROKE_NUMBERS;
  }

  whole(): Float32Array<ArrayBuffer> {
    return this.numbers.slice(0, this.used);
  }
}

export function cutStrokes({ count, offsets, points }: StrokeLines, field: SlopeField): Float32Array<ArrayBuffer> {
  const strokes = new StrokeList();
  const profile = new Profile();
  for (let line = 0; line < count; line += 1) {
    const of = points.subarray(2 * (offsets[line] as number), 2 * (offsets[line + 1] as number));
    // A line of one point has no direction.
    if (of.length < 4) continue;
    profile.take(of, field);
    cutLine(profile, field, strokes);
  }
  return strokes.whole();
}

function cutLine(profile: Profile, field: SlopeField, strokes: StrokeList): void {
  const { length } = profile;
  let at = 0;
  let point = 0;
  let height = profile.heightAt(0, 0);
  while (length - at > 1e-6) {
    const rest = length - at;
    const found = profile.nextBreak(at, point, height);
    let stroke = found === undefined || found - at > LONGEST_PX ? Math.min(ROW_PX, rest) : found - at;
    if (rest - stroke < REST_PX && rest <= LONGEST_PX) stroke = rest;
    const end = at + stroke;
    const isLast = length - end <= 1e-6;
    const endPoint = profile.pointBefore(end, point);
    const endHeight = profile.heightAt(endPoint, end);
    const slope = Math.max(0, height - endHeight) / stroke;
    const gap = (SEAM_PX + lineWidth(slope)) / 2;
    const x0 = profile.placeAt(point, at, 0);
    const y0 = profile.placeAt(point, at, 1);
    const dx = profile.placeAt(endPoint, end, 0) - x0;
    const dy = profile.placeAt(endPoint, end, 1) - y0;
    const straight = Math.sqrt(dx * dx + dy * dy);
    const before = at === 0 ? 0 : gap;
    const after = isLast ? 0 : gap;
    if (straight - before - after >= SHORTEST_PX) {
      const near = field.seaFactor(x0 + dx / 2, y0 + dy / 2);
      if (near > 0) {
        const ux = dx / straight;
        const uy = dy / straight;
        const left = x0 - FIELD_ORIGIN;
        const top = y0 - FIELD_ORIGIN;
        const to = straight - after;
        const width = strokeWidth(ux, uy, slope);
        strokes.add(
          left + ux * before,
          top + uy * before,
          left + ux * to,
          top + uy * to,
          width,
          strokeInk(slope) * near,
        );
      }
    }
    at = end;
    point = endPoint;
    height = endHeight;
  }
}
