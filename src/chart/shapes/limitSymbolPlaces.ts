// Places the signs of area limits along their inner side, clear of every other limit.
import type { Position } from "../../data/geojson.ts";
import { clamp } from "../../numbers.ts";
import { LIMIT_SYMBOLS, type LimitForm } from "./limitForms.ts";
import { fromWorldPixels, toWorldPixels } from "./worldPixels.ts";

const CELL = 64;
/**
 * 2 ** 26, so a column and a row share one number: column 2, row 3 gives 134,217,731. Keys are
 * distinct only while rows run from 0 to below this.
 */
const ROW = 67_108_864;
/** Air about a symbol, and between it and its own line. */
const MARGIN = 2;
/**
 * Must exceed MARGIN times the root of two, about 2.83, or the square tested about a sign would
 * touch its own slanting line.
 */
const CLEAR = 3;
const STEP = 4;
/** So much of the distance to the next symbol stays free. */
const APART = 8;

export interface SymbolRuns {
  readonly form: LimitForm;
  readonly runs: readonly (readonly Position[])[];
}

export interface LimitSymbolPlace {
  /** On the line. */
  readonly at: Position;
  readonly form: LimitForm;
  /** From there into the area, in pixels; y downwards. */
  readonly off: readonly [x: number, y: number];
}

type Pixel = readonly [x: number, y: number];
type Segment = readonly [from: Pixel, to: Pixel];

const keyOf = (column: number, row: number): number => column * ROW + row;

/** The lines of all limits, found by where they run. */
class LineGrid {
  private readonly cells = new Map<number, Segment[]>();

  add(line: readonly Pixel[]): void {
    for (const [i, to] of line.entries()) {
      const from = line[i - 1];
      if (!from) continue;
      const segment: Segment = [from, to];
      // Samples lie at most half a cell apart: 100 pixels make 4 steps of 25. At least one step
      // keeps a segment without length from dividing by zero.
      const steps = Math.max(1, Math.ceil(Math.hypot(to[0] - from[0], to[1] - from[1]) / (CELL / 2)));
      // NaN equals nothing, so the first sample is entered whatever its key.
      let last = Number.NaN;
      for (let step = 0; step <= steps; step += 1) {
        const part = step / steps;
        const x = from[0] + (to[0] - from[0]) * part;
        const y = from[1] + (to[1] - from[1]) * part;
        const key = keyOf(Math.floor(x / CELL), Math.floor(y / CELL));
        if (key === last) continue;
        last = key;
        const cell = this.cells.get(key);
        if (cell) cell.push(segment);
        else this.cells.set(key, [segment]);
      }
    }
  }

  /**
   * Gives candidates by cell, some of them out of reach; the caller measures exactly. A set,
   * because a long segment is entered in several cells.
   */
  near([x, y]: Pixel, reach: number): Set<Segment> {
    const found = new Set<Segment>();
    for (let row = Math.floor((y - reach) / CELL); row <= Math.floor((y + reach) / CELL); row += 1) {
      for (let column = Math.floor((x - reach) / CELL); column <= Math.floor((x + reach) / CELL); column += 1) {
        for (const segment of this.cells.get(keyOf(column, row)) ?? []) found.add(segment);
      }
    }
    return found;
  }
}

/** `lines`: all limits in reach, also those without symbols. */
export function placeLimitSymbols(
  items: readonly SymbolRuns[],
  lines: readonly (readonly Position[])[],
  zoom: number,
): LimitSymbolPlace[] {
  const project = (line: readonly Position[]): Pixel[] => line.map(([lon, lat]) => toWorldPixels(lon, lat, zoom));
  const grid = new LineGrid();
  // All lines go in before a place is sought, so that each sign is tested against every limit, its
  // own included.
  for (const line of lines) grid.add(project(line));
  return items.flatMap(({ form, runs }) => {
    const symbol = LIMIT_SYMBOLS[form];
    if (!symbol) return [];
    return runs
      .flatMap((run) => alongRun(new Run(project(run)), symbol, grid))
      .map(({ on, off }) => ({
        at: fromWorldPixels(on[0], on[1], zoom),
        form,
        off,
      }));
  });
}

/** A line by the length from its start. */
class Run {
  readonly length: number;
  readonly points: readonly Pixel[];
  /**
   * The length from the start to each point; it begins at 0 and never falls, which the search in
   * `at` relies on.
   */
  private readonly ends: readonly number[];

  constructor(points: readonly Pixel[]) {
    this.points = points;
    let length = 0;
    this.ends = points.map(([x, y], i) => {
      const [fromX, fromY] = points[i - 1] ?? [x, y];
      length += Math.hypot(x - fromX, y - fromY);
      return length;
    });
    this.length = length;
  }

  extent(axis: 0 | 1): number {
    const values = this.points.map((point) => point[axis]);
    return Math.max(...values) - Math.min(...values);
  }

  /**
   * Needs two points or more. With ends at 0, 10 and 30, length 20 lies halfway along the second
   * piece. Length 0 would find point 0, which has none before it, hence the least index of 1.
   */
  at(length: number): Pixel {
    const wanted = clamp(length, 0, this.length);
    const i = Math.max(
      1,
      this.ends.findIndex((end) => end >= wanted),
    );
    const [from, to] = [this.points[i - 1] as Pixel, this.points[i] as Pixel];
    const [start, end] = [this.ends[i - 1] as number, this.ends[i] as number];
    const part = end > start ? (wanted - start) / (end - start) : 0;
    return [from[0] + (to[0] - from[0]) * part, from[1] + (to[1] - from[1]) * part];
  }
}

interface Placed {
  readonly on: Pixel;
  readonly off: Pixel;
}

function alongRun(
  run: Run,
  { size, every }: { readonly size: number; readonly every: number },
  grid: LineGrid,
): Placed[] {
  // A run must span this much both across and down to carry signs: 11 pixels for a tee.
  const least = size + 2 * MARGIN;
  if (run.points.length < 2 || run.extent(0) < least || run.extent(1) < least) return [];
  // The spacing is stretched to fit: 200 pixels at every 44 make 5 signs 40 apart, at 20, 60, 100,
  // 140 and 180.
  const count = Math.max(1, Math.round(run.length / every));
  const apart = run.length / count;
  return Array.from({ length: count }, (_, k) => (k + 0.5) * apart).flatMap((wanted) => {
    // Tries the wanted place, then 4 pixels on, 4 back and so on. Stopping 8 short of half the
    // spacing keeps neighbours from sliding together; for 40 the last shift is 8. If nothing is
    // free, the sign is left out.
    for (let shift = 0; shift < apart / 2 - APART; shift += STEP) {
      for (const length of shift === 0 ? [wanted] : [wanted + shift, wanted - shift]) {
        const place = length >= 0 && length <= run.length ? placeAt(run, length, size / 2, grid) : null;
        if (place) return [place];
      }
    }
    return [];
  });
}

/**
 * Takes the direction from a chord as long as the symbol, which evens out small bends.
 */
function placeAt(run: Run, length: number, half: number, grid: LineGrid): Placed | null {
  const [x0, y0] = run.at(length - half);
  const [x1, y1] = run.at(length + half);
  const chord = Math.hypot(x1 - x0, y1 - y0);
  // Where the line folds back on itself the chord vanishes and gives no direction.
  if (chord < 1e-6) return null;
  // The chord turned a quarter, to the right of travel as y grows downwards: a line running east
  // gets a sign to its south.
  const [nx, ny] = [-(y1 - y0) / chord, (x1 - x0) / chord];
  // A slanting line needs more room for the square's corner: for a tee 6.5 pixels beside a level
  // line, about 7.9 at 45 degrees.
  const far = (Math.abs(nx) + Math.abs(ny)) * half + CLEAR;
  const on = run.at(length);
  const middle: Pixel = [on[0] + nx * far, on[1] + ny * far];
  const reach = half + MARGIN;
  // Starts a pixel off the line so as not to cross it there. It finds limits that pass between the
  // line and its sign.
  const stem: Segment = [[on[0] + nx, on[1] + ny], middle];
  for (const segment of grid.near(middle, reach + far)) {
    if (meetsSquare(segment, middle, reach) || crosses(segment, stem)) return null;
  }
  return { on, off: [nx * far, ny * far] };
}

/** Cuts the segment to the square: something is left if they meet. */
function meetsSquare([[ax, ay], [bx, by]]: Segment, [x, y]: Pixel, reach: number): boolean {
  // The share of the segment still inside, narrowed by each axis in turn: from x 0 to 10, a square
  // from 4 to 6 leaves 0.4 to 0.6.
  let [from, to] = [0, 1];
  for (const [start, delta, middle] of [
    [ax, bx - ax, x],
    [ay, by - ay, y],
  ] as const) {
    const [low, high] = [middle - reach - start, middle + reach - start];
    // Parallel to these two sides, it lies between them all the way or not at all; dividing would
    // fail.
    if (delta === 0) {
      if (low > 0 || high < 0) return false;
      continue;
    }
    from = Math.max(from, Math.min(low / delta, high / delta));
    to = Math.min(to, Math.max(low / delta, high / delta));
  }
  return from <= to;
}

function crosses([a, b]: Segment, [c, d]: Segment): boolean {
  const side = (p: Pixel, q: Pixel, r: Pixel) => (q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]);
  // Each segment's ends must lie strictly on either side of the other; a mere touch gives 0 and
  // does not count.
  return side(a, b, c) * side(a, b, d) < 0 && side(c, d, a) * side(c, d, b) < 0;
}
