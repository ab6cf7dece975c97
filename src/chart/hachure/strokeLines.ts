// Lines down the steepest slope to the shore and up to the crest, spaced by how steep the ground is.
import { grain, HACHURE, slopeOf, spacingOf } from "./pencil.ts";
import { BLOCK_PX, FIELD_ORIGIN, FIELD_SIDE, type Place } from "./plateGrid.ts";
import { PointGrid } from "./pointGrid.ts";
import type { SlopeField } from "./slopeField.ts";

/** Points of all lines, one line after the other from its top down, in places of the slope field. */
export interface StrokeLines {
  readonly count: number;
  /** Where each line's points begin, and after the last one where they end. */
  readonly offsets: Int32Array;
  readonly points: Float32Array;
}

const { SEP, STEP, TEST, MIN_LEN, LONE, CREST_K, COAST_REACH } = HACHURE;
const SEED_SLOPE = slopeOf(HACHURE.SEED_DEG);
const STOP_SLOPE = slopeOf(HACHURE.STOP_DEG);
const COAST_SLOPE = slopeOf(HACHURE.COAST_DEG);
const TURN_STEPS = Math.round(HACHURE.TURN_BACK / STEP);
const TURN_COS = Math.cos((HACHURE.TURN_DEG * Math.PI) / 180);
const MOST_STEPS = 6000;
/** Lines end this far from the field's edge, where slopes are still known all around. */
const EDGE_PX = 6;
const SEED_CELL = 8 * SEP;
/** How close to a line another one may begin, as a share of their distance. */
const BESIDE = 0.99;
const PRIOR = -2;

const DOWN = 1;
const UP = -1;

/** The distance of lines by slope, looked up a million times in a block. */
const SPACING_STEPS = 2048;
const FULL_SLOPE = slopeOf(HACHURE.FULL_DEG);
const SPACINGS = Float64Array.from({ length: SPACING_STEPS + 2 }, (_, i) =>
  spacingOf((i * FULL_SLOPE) / SPACING_STEPS),
);

function spacingAt(slope: number): number {
  if (slope >= FULL_SLOPE) return SEP;
  const at = (slope / FULL_SLOPE) * SPACING_STEPS;
  const i = Math.floor(at);
  const from = SPACINGS[i] as number;
  return from + ((SPACINGS[i + 1] as number) - from) * (at - i);
}

/** Half a line: its seed, then the point after each step. */
interface Half {
  readonly points: Float64Array;
  /** How many steps. */
  length: number;
  isSteep: boolean;
  reachesSea: boolean;
}

const emptyHalf = (): Half => ({
  points: new Float64Array(2 * MOST_STEPS + 2),
  length: 0,
  isSteep: false,
  reachesSea: false,
});

class LineTracer {
  private readonly field: SlopeField;
  private readonly grid = new PointGrid();
  private readonly up = emptyHalf();
  private readonly down = emptyHalf();
  private offsets = new Int32Array(1024);
  private points = new Float32Array(65_536);
  private count = 0;

  constructor(field: SlopeField, prior: Float32Array) {
    this.field = field;
    for (let i = 0; i < prior.length; i += 2) {
      this.grid.add((prior[i] as number) + FIELD_ORIGIN, (prior[i + 1] as number) + FIELD_ORIGIN, PRIOR);
    }
  }

  trace(seeds: Float64Array): StrokeLines {
    for (let i = 0; i < seeds.length; i += 2) {
      const first = this.count;
      if (!this.lineFrom(seeds[i] as number, seeds[i + 1] as number)) continue;
      for (let line = first; line < this.count; line += 1) this.linesBeside(line);
    }
    return this.withoutLoneLines();
  }

  /** Tries a line on either side of every second point. */
  private linesBeside(line: number): void {
    const { field } = this;
    const from = this.offsets[line] as number;
    const to = this.offsets[line + 1] as number;
    for (let i = from; i < to; i += 2) {
      const x = this.points[2 * i] as number;
      const y = this.points[2 * i + 1] as number;
      // The last point has none after it: its line came from the one before.
      const other = i + 1 < to ? i + 1 : i - 1;
      const dx = (this.points[2 * other] as number) - x;
      const dy = (this.points[2 * other + 1] as number) - y;
      const apart = spacingAt(field.look(x, y)) / Math.sqrt(dx * dx + dy * dy);
      if (!Number.isFinite(apart)) continue;
      this.lineInBlock(x - dy * apart, y + dx * apart);
      this.lineInBlock(x + dy * apart, y - dx * apart);
    }
  }

  private lineInBlock(x: number, y: number): void {
    const end = FIELD_ORIGIN + BLOCK_PX;
    if (x >= FIELD_ORIGIN && y >= FIELD_ORIGIN && x < end && y < end) this.lineFrom(x, y);
  }

  /** Adds the line through a place, unless the ground or another line forbids it. */
  private lineFrom(x: number, y: number): boolean {
    const { field, grid, up, down } = this;
    const slope = field.look(x, y);
    if (!(slope >= SEED_SLOPE)) return false;
    const spacing = spacingAt(slope);
    if (grid.near(x, y, BESIDE * spacing) || !field.isLand(x, y) || !field.isOpen(x, y)) return false;
    this.follow(x, y, slope, UP, up);
    this.follow(x, y, slope, DOWN, down);
    const isCoastal = down.reachesSea && (up.isSteep || down.isSteep);
    if ((up.length + down.length) * STEP < MIN_LEN * (isCoastal ? SEP : spacing)) return false;
    this.keep();
    return true;
  }

  private keep(): void {
    const { up, down, count } = this;
    const from = this.offsets[count] as number;
    const to = from + up.length + 1 + down.length;
    if (count + 2 > this.offsets.length) this.offsets = grownInts(this.offsets);
    while (2 * to > this.points.length) this.points = grownFloats(this.points);
    let at = 2 * from;
    for (let i = up.length; i > 0; i -= 1) {
      this.points[at++] = up.points[2 * i] as number;
      this.points[at++] = up.points[2 * i + 1] as number;
    }
    for (let i = 0; i <= 2 * down.length + 1; i += 1) this.points[at++] = down.points[i] as number;
    for (let i = from; i < to; i += 1) {
      this.grid.add(this.points[2 * i] as number, this.points[2 * i + 1] as number, count);
    }
    this.offsets[count + 1] = to;
    this.count += 1;
  }

  /** One step after the other down or up the slope, until something ends the line. */
  private follow(startX: number, startY: number, startSlope: number, way: number, half: Half): void {
    const { field, grid } = this;
    const { points } = half;
    let x = startX;
    let y = startY;
    let slope = startSlope;
    field.look(x, y);
    let { gx, gy } = field;
    let dx = 0;
    let dy = 0;
    let coastLeft = 0;
    let steps = 0;
    points[0] = x;
    points[1] = y;
    half.isSteep = startSlope >= COAST_SLOPE;
    half.reachesSea = false;
    for (; steps < MOST_STEPS; steps += 1) {
      const isInside = x >= EDGE_PX && y >= EDGE_PX && x <= FIELD_SIDE - 1 - EDGE_PX && y <= FIELD_SIDE - 1 - EDGE_PX;
      if (!isInside || !(slope > 0)) break;
      if (coastLeft > 0) {
        coastLeft -= STEP;
        if (coastLeft <= 0) break;
      } else if (slope < STOP_SLOPE) {
        if (way === UP || !half.isSteep || steps === 0) break;
        coastLeft = this.waterAhead(x, y, dx, dy);
        if (coastLeft === 0) break;
      } else {
        const ahead = (way * STEP) / 2 / slope;
        const midSlope = field.look(x - gx * ahead, y - gy * ahead);
        if (!(midSlope > 0)) break;
        dx = (-way * field.gx) / midSlope;
        dy = (-way * field.gy) / midSlope;
        if (this.hasTurned(points, steps, dx, dy)) break;
        if (way === UP && this.spread(x, y) > CREST_K) break;
      }
      const nextX = x + dx * STEP;
      const nextY = y + dy * STEP;
      if (!field.isLand(nextX, nextY)) {
        if (way === DOWN) {
          half.reachesSea = true;
          steps += 1;
          points[2 * steps] = nextX;
          points[2 * steps + 1] = nextY;
        }
        break;
      }
      if (!field.isOpen(nextX, nextY)) break;
      const nextSlope = field.look(nextX, nextY);
      if (grid.near(nextX, nextY, TEST * spacingAt(nextSlope > 0 ? nextSlope : slope))) break;
      gx = field.gx;
      gy = field.gy;
      x = nextX;
      y = nextY;
      slope = nextSlope;
      points[2 * steps + 2] = x;
      points[2 * steps + 3] = y;
      if (slope >= COAST_SLOPE) half.isSteep = true;
    }
    half.length = steps;
  }

  /** How long a steep line still runs to reach the water straight ahead; 0 when there is none. */
  private waterAhead(x: number, y: number, dx: number, dy: number): number {
    for (let px = 1; px <= COAST_REACH; px += 1) {
      if (!this.field.isLand(x + dx * px, y + dy * px)) return px + 0.5;
    }
    return 0;
  }

  /** Against the step some steps ago. */
  private hasTurned(points: Float64Array, steps: number, dx: number, dy: number): boolean {
    if (steps < TURN_STEPS) return false;
    const from = 2 * (steps - TURN_STEPS);
    const wasX = (points[from + 2] as number) - (points[from] as number);
    const wasY = (points[from + 3] as number) - (points[from + 1] as number);
    return wasX * dx + wasY * dy < TURN_COS * STEP;
  }

  /** How much the ways down part here: much on a crest. */
  private spread(x: number, y: number): number {
    const { field } = this;
    const east = field.look(x + 0.5, y);
    const eastX = -field.gx / east;
    const west = field.look(x - 0.5, y);
    const westX = -field.gx / west;
    const south = field.look(x, y + 0.5);
    const southY = -field.gy / south;
    const north = field.look(x, y - 0.5);
    return eastX - westX + southY + field.gy / north;
  }

  /** Lines that have another one beside them. */
  private withoutLoneLines(): StrokeLines {
    const { field, grid, points, offsets } = this;
    const isLone = (line: number): boolean => {
      const to = offsets[line + 1] as number;
      for (let i = offsets[line] as number; i < to; i += 2) {
        const x = points[2 * i] as number;
        const y = points[2 * i + 1] as number;
        if (grid.near(x, y, LONE * spacingAt(field.look(x, y)), line)) return false;
      }
      return true;
    };
    const kept = new Int32Array(this.count + 1);
    let count = 0;
    let end = 0;
    for (let line = 0; line < this.count; line += 1) {
      if (isLone(line)) continue;
      const from = offsets[line] as number;
      const to = offsets[line + 1] as number;
      points.copyWithin(2 * end, 2 * from, 2 * to);
      end += to - from;
      count += 1;
      kept[count] = end;
    }
    return { count, offsets: kept.subarray(0, count + 1), points: points.subarray(0, 2 * end) };
  }
}

function grownInts(from: Int32Array<ArrayBuffer>): Int32Array<ArrayBuffer> {
  const to = new Int32Array(2 * from.length);
  to.set(from);
  return to;
}

function grownFloats(from: Float32Array<ArrayBuffer>): Float32Array<ArrayBuffer> {
  const to = new Float32Array(2 * from.length);
  to.set(from);
  return to;
}

/** Where lines begin: one place in each cell of a lattice that all blocks share, the steepest first. */
function seedsOf(block: Place, field: SlopeField): Float64Array {
  const west = block.x * BLOCK_PX;
  const north = block.y * BLOCK_PX;
  const seeds: { readonly x: number; readonly y: number; readonly slope: number }[] = [];
  const cellsTo = (at: number) => Math.floor((at + BLOCK_PX) / SEED_CELL);
  for (let row = Math.floor(north / SEED_CELL); row <= cellsTo(north); row += 1) {
    for (let col = Math.floor(west / SEED_CELL); col <= cellsTo(west); col += 1) {
      const inX = (col + grain(col, row, 11)) * SEED_CELL - west;
      const inY = (row + grain(col, row, 12)) * SEED_CELL - north;
      if (!(inX >= 0 && inY >= 0 && inX < BLOCK_PX && inY < BLOCK_PX)) continue;
      const x = inX + FIELD_ORIGIN;
      const y = inY + FIELD_ORIGIN;
      const slope = field.look(x, y);
      if (slope >= SEED_SLOPE && field.isLand(x, y) && field.isOpen(x, y)) seeds.push({ x, y, slope });
    }
  }
  seeds.sort((a, b) => b.slope - a.slope || a.y - b.y || a.x - b.x);
  return Float64Array.from(seeds.flatMap(({ x, y }) => [x, y]));
}

/** `prior`: points of lines traced before, from the block's corner, which new lines keep clear of. */
export function strokeLines(block: Place, field: SlopeField, prior: Float32Array): StrokeLines {
  return new LineTracer(field, prior).trace(seedsOf(block, field));
}
