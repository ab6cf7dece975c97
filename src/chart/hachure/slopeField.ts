// Heights, slopes, nearness of the sea and summits around one block.
import { squaredDistance } from "../../compute/squaredDistance.ts";
import { HACHURE } from "./pencil.ts";
import {
  BLOCK_PX,
  BORDER_PX,
  FIELD_ORIGIN,
  FIELD_SIDE,
  fineSquare,
  type Place,
  platePixelM,
  seaSquare,
} from "./plateGrid.ts";

/** Ground up to here counts as water, in metres. */
export const SHORE_M = 0.3;
/** A block without ground above this has no land. */
const LAND_M = 0.5;
/** The sea bed rises to here, in metres: the shore's slope is the land's alone. */
const SEA_FLOOR_M = -2;

const WATER = 1;
const NOTHING = Number.MAX_SAFE_INTEGER;

/** Places are grid points: plate pixels from the field's corner. */
export class SlopeField {
  /** The gradient that `look` found: rise over run, in x and y. NaN where heights are unknown. */
  gx = 0;
  gy = 0;
  /** Heights in plate pixels. */
  private readonly heights: Float32Array;
  private readonly gradients: Float32Array;
  private readonly fine: FineGround;
  private readonly sea: SeaFactor;

  constructor(heights: Float32Array, gradients: Float32Array, fine: FineGround, sea: SeaFactor) {
    this.heights = heights;
    this.gradients = gradients;
    this.fine = fine;
    this.sea = sea;
  }

  /** Answers the slope. The place must lie within the field. */
  look(x: number, y: number): number {
    const col = Math.floor(x);
    const row = Math.floor(y);
    const fx = x - col;
    const fy = y - row;
    const at = 2 * (row * FIELD_SIDE + col);
    const below = at + 2 * FIELD_SIDE;
    const { gradients } = this;
    const nw = (1 - fx) * (1 - fy);
    const ne = fx * (1 - fy);
    const sw = (1 - fx) * fy;
    const se = fx * fy;
    const gx =
      (gradients[at] as number) * nw +
      (gradients[at + 2] as number) * ne +
      (gradients[below] as number) * sw +
      (gradients[below + 2] as number) * se;
    const gy =
      (gradients[at + 1] as number) * nw +
      (gradients[at + 3] as number) * ne +
      (gradients[below + 1] as number) * sw +
      (gradients[below + 3] as number) * se;
    this.gx = gx;
    this.gy = gy;
    return Math.sqrt(gx * gx + gy * gy);
  }

  heightAt(x: number, y: number): number {
    return bilinear(this.heights, FIELD_SIDE, x, y);
  }

  /** Dry land; false too where nothing is known. */
  isLand(x: number, y: number): boolean {
    return this.fine.isLand(x, y);
  }

  /** Strokes may stand here: no summit, and near enough to the sea. */
  isOpen(x: number, y: number): boolean {
    return this.fine.isBelowCap(x, y) && this.sea.at(x, y) > 0;
  }

  seaFactor(x: number, y: number): number {
    return this.sea.at(x, y);
  }
}

function bilinear(values: Float32Array, side: number, u: number, v: number): number {
  const col = Math.floor(u);
  const row = Math.floor(v);
  if (!(col >= 0 && row >= 0 && col < side - 1 && row < side - 1)) return Number.NaN;
  const fu = u - col;
  const fv = v - row;
  const at = row * side + col;
  const above = (values[at] as number) * (1 - fu) + (values[at + 1] as number) * fu;
  const below = (values[at + side] as number) * (1 - fu) + (values[at + side + 1] as number) * fu;
  return above * (1 - fv) + below * fv;
}

/** The ground as the tiles give it, and how far it rises above the line from which on it counts as a summit. */
class FineGround {
  private readonly side: number;
  private readonly px: number;
  private readonly shift: number;
  private readonly raw: Float32Array;
  private readonly aboveCap: Float32Array;
  /** 1 between four texels that are all dry, and below their caps: nothing more to look up there. */
  private readonly plain: Uint8Array;

  constructor(raw: Float32Array, side: number, px: number, margin: number) {
    this.side = side;
    this.px = px;
    this.shift = margin * px - FIELD_ORIGIN;
    this.raw = raw;
    this.aboveCap = heightAboveCap(raw, side, Math.round(HACHURE.CAP_R / px));
    this.plain = plainCells(raw, this.aboveCap, side);
  }

  isLand(x: number, y: number): boolean {
    const u = (x + this.shift) / this.px - 0.5;
    const v = (y + this.shift) / this.px - 0.5;
    if (this.plain[Math.floor(v) * this.side + Math.floor(u)] === 1) return true;
    return bilinear(this.raw, this.side, u, v) > SHORE_M;
  }

  isBelowCap(x: number, y: number): boolean {
    const u = (x + this.shift) / this.px - 0.5;
    const v = (y + this.shift) / this.px - 0.5;
    if (this.plain[Math.floor(v) * this.side + Math.floor(u)] === 1) return true;
    return !(bilinear(this.aboveCap, this.side, u, v) > 0);
  }
}

function heightAboveCap(raw: Float32Array, side: number, radius: number): Float32Array {
  const across = new Float32Array(raw.length);
  const highest = new Float32Array(raw.length);
  const queue = new Int32Array(side);
  for (let row = 0; row < side; row += 1) slidingHighest(raw, row * side, 1, side, radius, queue, across);
  for (let col = 0; col < side; col += 1) slidingHighest(across, col, side, side, radius, queue, highest);
  for (let i = 0; i < raw.length; i += 1) {
    highest[i] = (raw[i] as number) - ((highest[i] as number) - HACHURE.CAP_H);
  }
  return highest;
}

/** At each of `count` places the highest value no more than `radius` places away. */
function slidingHighest(
  from: Float32Array,
  start: number,
  step: number,
  count: number,
  radius: number,
  queue: Int32Array,
  to: Float32Array,
): void {
  const value = (i: number) => {
    const height = from[start + i * step] as number;
    return Number.isNaN(height) ? -1e9 : height;
  };
  let first = 0;
  let end = 0;
  for (let i = 0; i < count + radius; i += 1) {
    if (i < count) {
      const height = value(i);
      while (end > first && value(queue[end - 1] as number) <= height) end -= 1;
      queue[end] = i;
      end += 1;
    }
    const at = i - radius;
    if (at < 0) continue;
    while ((queue[first] as number) < at - radius) first += 1;
    to[start + at * step] = value(queue[first] as number);
  }
}

function plainCells(raw: Float32Array, aboveCap: Float32Array, side: number): Uint8Array {
  const plain = new Uint8Array(raw.length);
  const isPlain = (i: number) => (raw[i] as number) > SHORE_M && (aboveCap[i] as number) <= 0;
  for (let row = 0; row < side - 1; row += 1) {
    for (let i = row * side; i < (row + 1) * side - 1; i += 1) {
      if (isPlain(i) && isPlain(i + 1) && isPlain(i + side) && isPlain(i + side + 1)) plain[i] = 1;
    }
  }
  return plain;
}

/** 1 near the sea, 0 beyond its reach. */
class SeaFactor {
  private readonly values: Float32Array;
  private readonly side: number;
  private readonly px: number;
  private readonly shift: number;
  private readonly isOneAll: boolean;

  constructor(values: Float32Array, side: number, px: number, margin: number, isOneAll: boolean) {
    this.values = values;
    this.side = side;
    this.px = px;
    this.shift = margin * px - FIELD_ORIGIN;
    this.isOneAll = isOneAll;
  }

  at(x: number, y: number): number {
    if (this.isOneAll) return 1;
    const u = (x + this.shift) / this.px - 0.5;
    const v = (y + this.shift) / this.px - 0.5;
    const factor = bilinear(this.values, this.side, u, v);
    return Number.isNaN(factor) ? 0 : factor;
  }
}

/** Nothing when no ground of the block is near enough to the sea. */
function seaFactorOf(block: Place, sea: Float32Array): SeaFactor | undefined {
  const { side, px, margin, y0 } = seaSquare(block);
  const isWater = new Uint8Array(sea.length);
  for (let i = 0; i < sea.length; i += 1) if ((sea[i] as number) <= 0) isWater[i] = WATER;
  if (!isWater.includes(WATER)) return undefined;
  const distances = squaredDistance(isWater, side, side, WATER, NOTHING);
  const texelM = px * platePixelM((y0 + side / 2) * px);
  const values = new Float32Array(sea.length);
  for (let i = 0; i < sea.length; i += 1) {
    const metres = Math.sqrt(distances[i] as number) * texelM;
    values[i] = Math.min(1, Math.max(0, (HACHURE.SEA_REACH_M - metres) / HACHURE.SEA_FADE_M));
  }
  // One texel more on each side, which places near the edge are blended with.
  const from = Math.floor(margin - BORDER_PX / px) - 1;
  const to = Math.ceil(margin + (BLOCK_PX + BORDER_PX) / px) + 1;
  let least = 1;
  let most = 0;
  for (let row = from; row < to; row += 1) {
    for (let i = row * side + from; i < row * side + to; i += 1) {
      least = Math.min(least, values[i] as number);
      most = Math.max(most, values[i] as number);
    }
  }
  return most > 0 ? new SeaFactor(values, side, px, margin, least === 1) : undefined;
}

/** `win` and `sea`: metres in the block's two squares, NaN where unknown. Nothing when no stroke can stand there. */
export function slopeField(block: Place, win: Float32Array, sea: Float32Array): SlopeField | undefined {
  const { side, px, margin, y0 } = fineSquare(block);
  const raw = new Float32Array(win.length);
  let highest = Number.NEGATIVE_INFINITY;
  for (let i = 0; i < win.length; i += 1) {
    const height = win[i] as number;
    raw[i] = Math.max(SEA_FLOOR_M, height);
    if (height > highest) highest = height;
  }
  if (!(highest > LAND_M)) return undefined;
  const seaFactor = seaFactorOf(block, sea);
  if (!seaFactor) return undefined;
  const scaled = new Float32Array(raw.length);
  for (let row = 0; row < side; row += 1) {
    const pixelM = platePixelM((y0 + row + 0.5) * px);
    for (let i = row * side; i < (row + 1) * side; i += 1) scaled[i] = (raw[i] as number) / pixelM;
  }
  const { heights, gradients } = smoothed(scaled, side, px, margin);
  return new SlopeField(heights, gradients, new FineGround(raw, side, px, margin), seaFactor);
}

// Cubic B-splines ----------------------------------------------------------------------------------------------------

/** For each grid point the first of four texels, their weights, and the weights that give the slope. */
function splineWeights(side: number, px: number, margin: number) {
  const first = new Int32Array(FIELD_SIDE);
  const value = new Float64Array(4 * FIELD_SIDE);
  const slope = new Float64Array(4 * FIELD_SIDE);
  for (let i = 0; i < FIELD_SIDE; i += 1) {
    const at = (i - FIELD_ORIGIN) / px + margin - 0.5;
    const t = at - Math.floor(at);
    // All squares reach far enough for four texels around each point.
    first[i] = Math.min(side - 4, Math.max(0, Math.floor(at) - 1));
    value.set(
      [(1 - t) ** 3 / 6, (3 * t ** 3 - 6 * t * t + 4) / 6, (-3 * t ** 3 + 3 * t * t + 3 * t + 1) / 6, t ** 3 / 6],
      4 * i,
    );
    slope.set(
      [-((1 - t) ** 2) / 2, (3 * t * t - 4 * t) / 2, (-3 * t * t + 2 * t + 1) / 2, (t * t) / 2].map(
        (weight) => weight / px,
      ),
      4 * i,
    );
  }
  return { first, value, slope };
}

/** First along the rows, then down the columns. */
function smoothed(heights: Float32Array, side: number, px: number, margin: number) {
  const { first, value, slope } = splineWeights(side, px, margin);
  const rowValues = new Float64Array(side * FIELD_SIDE);
  const rowSlopes = new Float64Array(side * FIELD_SIDE);
  for (let row = 0; row < side; row += 1) {
    for (let col = 0; col < FIELD_SIDE; col += 1) {
      const at = row * side + (first[col] as number);
      const w = 4 * col;
      const a = heights[at] as number;
      const b = heights[at + 1] as number;
      const c = heights[at + 2] as number;
      const d = heights[at + 3] as number;
      const to = row * FIELD_SIDE + col;
      rowValues[to] =
        a * (value[w] as number) +
        b * (value[w + 1] as number) +
        c * (value[w + 2] as number) +
        d * (value[w + 3] as number);
      rowSlopes[to] =
        a * (slope[w] as number) +
        b * (slope[w + 1] as number) +
        c * (slope[w + 2] as number) +
        d * (slope[w + 3] as number);
    }
  }
  const smooth = new Float32Array(FIELD_SIDE * FIELD_SIDE);
  const gradients = new Float32Array(2 * smooth.length);
  for (let row = 0; row < FIELD_SIDE; row += 1) {
    const w = 4 * row;
    const [v0, v1, v2, v3] = value.subarray(w, w + 4) as unknown as [number, number, number, number];
    const [s0, s1, s2, s3] = slope.subarray(w, w + 4) as unknown as [number, number, number, number];
    for (let col = 0; col < FIELD_SIDE; col += 1) {
      const a = (first[row] as number) * FIELD_SIDE + col;
      const b = a + FIELD_SIDE;
      const c = b + FIELD_SIDE;
      const d = c + FIELD_SIDE;
      const ra = rowValues[a] as number;
      const rb = rowValues[b] as number;
      const rc = rowValues[c] as number;
      const rd = rowValues[d] as number;
      const to = row * FIELD_SIDE + col;
      smooth[to] = ra * v0 + rb * v1 + rc * v2 + rd * v3;
      gradients[2 * to] =
        (rowSlopes[a] as number) * v0 +
        (rowSlopes[b] as number) * v1 +
        (rowSlopes[c] as number) * v2 +
        (rowSlopes[d] as number) * v3;
      gradients[2 * to + 1] = ra * s0 + rb * s1 + rc * s2 + rd * s3;
    }
  }
  return { heights: smooth, gradients };
}
