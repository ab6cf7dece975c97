// Keeps what was worked out along the coast in squares of texels that lie still in the world, so that a panned chart finds
// most of it done.
import { emptyBytes, letArraysGo } from "../../src/chart/depth/spareArrays.ts";
import { whenMemoryShort } from "../../src/data/tiles/memoryShort.ts";
import { TileLru } from "../../src/data/tiles/tileLru.ts";
import { type CoastPlanes, coastClasses, majorityReach, ROUGH_ERR_M } from "./coastClasses.ts";
import { isStaleBox, landAndCoastKey } from "./landQueries.ts";
import { type HeldLand, shoreErrors, soleClass } from "./landRaster.ts";
import { LAND_GATE_Z } from "./landTiles.ts";
import { grown, type TexelBox, texelM } from "./texelBox.ts";

const KEPT_BYTES = 128 * 2 ** 20;
/** How far beyond a square its classes depend on the land. */
const MARGIN = 97;
/** Shores are not worked on where texels are coarser. */
const COARSE_M = 1.4 * 30;

/** The side of a square, in texels. */
export const landTileSize = (zs: number): number => (zs <= 10 ? 32 : 128);

// The memo

type Planes = Uint8Array | Uint16Array;

interface KeptField<Values extends Planes = Planes> {
  readonly values: Values;
  /** What it was made from; empty when that cannot change before the next release. */
  readonly held: string;
  /** When that was last found true. */
  epoch: number;
}

interface Made {
  readonly count: number;
  /** Columns and rows of the squares, the last ones included. */
  readonly x0: number;
  readonly x1: number;
  readonly y0: number;
  readonly y1: number;
}

export class FieldTileMemo {
  made = 0;
  stale = 0;
  let = 0;
  private readonly kept = new TileLru<KeptField>(({ values }) => values.byteLength);
  /** What was made since the last summary, by kind. */
  private readonly lately = new Map<string, Made>();

  constructor() {
    whenMemoryShort(() => this.kept.clear());
  }

  /** `held` tells what it would be made from now. It is asked only when something changed since the last time. */
  get<Values extends Planes>(key: string, epoch: number, held: () => string): KeptField<Values> | undefined {
    const field = this.kept.touch(key);
    if (!field) return undefined;
    if (field.held !== "" && field.epoch !== epoch) {
      if (field.held !== held()) {
        this.stale += 1;
        return undefined;
      }
      field.epoch = epoch;
    }
    return field as KeptField<Values>;
  }

  set(key: string, epoch: number, held: string, values: Planes): void {
    this.kept.set(key, { values, held, epoch });
    const before = this.kept.size;
    this.kept.trim(KEPT_BYTES);
    this.let += before - this.kept.size;
  }

  /** What could not change can, now that there is another release. */
  forgetLasting(): void {
    for (const key of [...this.kept.keys()]) if (this.kept.get(key)?.held === "") this.kept.delete(key);
  }

  stats(): Readonly<Record<string, number>> {
    const { made, stale, let: gone } = this;
    return {
      "fields.tiles": this.kept.size,
      "fields.bytes": this.kept.bytes,
      "fields.made": made,
      "fields.stale": stale,
      "fields.let": gone,
    };
  }

  /** How many squares of each kind were made since the last time, and where they lie. */
  summary(): string {
    const lines = [...this.lately].map(
      ([kind, { count, x0, x1, y0, y1 }]) => `${kind}:${count}@${x0}-${x1},${y0}-${y1}`,
    );
    this.lately.clear();
    return lines.join(" ");
  }

  /** A square took work. */
  noteMade(key: string): void {
    this.made += 1;
    const [, kind = "", column, row] = /^(.*)\/(-?\d+)\/(-?\d+)$/.exec(key) ?? [];
    const [x, y] = [Number(column), Number(row)];
    const { count, x0, x1, y0, y1 } = this.lately.get(kind) ?? { count: 0, x0: x, x1: x, y0: y, y1: y };
    const box = { x0: Math.min(x0, x), x1: Math.max(x1, x), y0: Math.min(y0, y), y1: Math.max(y1, y) };
    this.lately.set(kind, { count: count + 1, ...box });
  }
}

/** The land that a worker holds, with what it made of it. */
export interface WorkedLand extends HeldLand {
  readonly memo: FieldTileMemo;
}

export const epochOf = ({ tiles, coast }: HeldLand): number => tiles.epoch + coast.epoch;

// Squares over a box

/** The squares that a box touches, column by column of each row. */
export interface SquareGrid {
  readonly side: number;
  /** The first square, counted from the world's corner. */
  readonly column0: number;
  readonly row0: number;
  readonly columns: number;
  readonly rows: number;
}

export function squaresOver({ zs, x0, y0, w, h }: TexelBox): SquareGrid {
  const side = landTileSize(zs);
  const [column0, row0] = [Math.floor(x0 / side), Math.floor(y0 / side)];
  return {
    side,
    column0,
    row0,
    columns: Math.floor((x0 + w - 1) / side) - column0 + 1,
    rows: Math.floor((y0 + h - 1) / side) - row0 + 1,
  };
}

/** The squares in which some marked texel lies that is meant; nothing where there is none. */
export function markedSquares(
  box: TexelBox,
  marks: Uint8Array,
  isMeant: (at: number) => boolean = () => true,
): Uint8Array | undefined {
  const { side, column0, row0, columns, rows } = squaresOver(box);
  const wanted = new Uint8Array(columns * rows);
  // Marks are mostly few among millions of texels.
  for (let at = marks.indexOf(1); at >= 0; ) {
    const row = Math.floor(at / box.w);
    const column = Math.floor((box.x0 + at - row * box.w) / side);
    const square = (Math.floor((box.y0 + row) / side) - row0) * columns + column - column0;
    const end = row * box.w + Math.min(box.w, (column + 1) * side - box.x0);
    while (at < end && wanted[square] === 0) {
      if (marks[at] === 1 && isMeant(at)) wanted[square] = 1;
      at += 1;
    }
    at = marks.indexOf(1, end);
  }
  return wanted.includes(1) ? wanted : undefined;
}

/** Missing squares are worked out together where they lie together: one margin instead of many. */
export function rectanglesOf(missing: Uint8Array, { columns, rows }: SquareGrid): SquareRect[] {
  const rects: SquareRect[] = [];
  let above: SquareRect[] = [];
  for (let row = 0; row < rows; row += 1) {
    const runs: SquareRect[] = [];
    for (let column = 0; column < columns; column += 1) {
      if (missing[row * columns + column] !== 1) continue;
      const start = column;
      while (column < columns && missing[row * columns + column] === 1) column += 1;
      const same = above.find((rect) => rect.column === start && rect.columns === column - start);
      if (same) same.rows += 1;
      const rect = same ?? { column: start, row, columns: column - start, rows: 1 };
      if (!same) rects.push(rect);
      runs.push(rect);
    }
    above = runs;
  }
  return rects;
}

/** The least rectangle about the squares of another that are still missing. */
function stillMissing(missing: Uint8Array, { columns }: SquareGrid, rect: SquareRect): SquareRect | undefined {
  let [left, right, top, bottom] = [columns, -1, -1, -1];
  for (let row = rect.row; row < rect.row + rect.rows; row += 1) {
    for (let column = rect.column; column < rect.column + rect.columns; column += 1) {
      if (missing[row * columns + column] !== 1) continue;
      left = Math.min(left, column);
      right = Math.max(right, column);
      if (top < 0) top = row;
      bottom = row;
    }
  }
  return top < 0 ? undefined : { column: left, row: top, columns: right - left + 1, rows: bottom - top + 1 };
}

export interface SquareRect {
  readonly column: number;
  readonly row: number;
  readonly columns: number;
  rows: number;
}

/** The texels of some squares of a grid. */
export function squareBox(zs: number, grid: SquareGrid, { column, row, columns, rows }: SquareRect): TexelBox {
  const { side } = grid;
  return {
    zs,
    x0: (grid.column0 + column) * side,
    y0: (grid.row0 + row) * side,
    w: columns * side,
    h: rows * side,
  };
}

/** Rows of texels that two boxes share: where each begins in either, and how long it is. */
export function sharedRows(
  one: TexelBox,
  other: TexelBox,
  take: (inOne: number, inOther: number, length: number) => void,
): void {
  const left = Math.max(one.x0, other.x0);
  const right = Math.min(one.x0 + one.w, other.x0 + other.w);
  const bottom = Math.min(one.y0 + one.h, other.y0 + other.h);
  if (left >= right) return;
  for (let y = Math.max(one.y0, other.y0); y < bottom; y += 1) {
    take((y - one.y0) * one.w + left - one.x0, (y - other.y0) * other.w + left - other.x0, right - left);
  }
}

/** Copies the part that two boxes share. */
export function copyTexels<Values extends Planes>(from: Values, source: TexelBox, to: Values, target: TexelBox): void {
  sharedRows(source, target, (start, at, length) => to.set(from.subarray(start, start + length), at));
}

// Classes

/** So many texels about a square its classes depend on. */
export function coastMargin({ zs, y0, h }: TexelBox): number {
  return [y0 - MARGIN - 0.5, y0 + h + MARGIN - 0.5].every((row) => texelM(zs, row) > COARSE_M) ? 0 : MARGIN;
}

/**
 * The same for a box whose errors are known: mostly the shore is so sure that hardly anything beyond the box matters. Only
 * where it is rough do whole patches of land.
 */
function around({ tiles }: HeldLand, box: TexelBox): TexelBox {
  const { most } = shoreErrors(tiles, box);
  const margin = coastMargin(box);
  return grown(box, most < ROUGH_ERR_M ? Math.min(margin, 3 * majorityReach(box, most)) : margin);
}

export interface CoastRead extends CoastPlanes {
  /** The land map answered every texel that this was made from. */
  readonly whole: boolean;
}

/** The classes of a square's texels, then as many errors; then what is held, unless all is. */
export type CoastValues = Uint8Array;

/** The classes of a box, or only of the squares in `wanted`. `z`: of the frame that is built. */
export function coastClassTiles(land: WorkedLand, z: number, box: TexelBox, wanted?: Uint8Array): CoastRead {
  const length = box.w * box.h;
  const out = { classes: emptyBytes(length), errors: emptyBytes(length), held: emptyBytes(length) };
  let whole = true;
  eachCoastSquare(land, z, box, wanted, (values, square) => {
    const size = square.w * square.h;
    copyTexels(values.subarray(0, size), square, out.classes, box);
    copyTexels(values.subarray(size, 2 * size), square, out.errors, box);
    if (values.length > 2 * size) {
      copyTexels(values.subarray(2 * size), square, out.held, box);
      whole = false;
    } else {
      copyTexels(new Uint8Array(size).fill(1), square, out.held, box);
    }
  });
  return { ...out, whole };
}

/** The same square by square, where nobody needs them side by side. */
export function eachCoastSquare(
  land: WorkedLand,
  z: number,
  box: TexelBox,
  wanted: Uint8Array | undefined,
  take: (values: CoastValues, square: TexelBox) => void,
): void {
  const used: Uint8Array[] = [];
  const plain = (size: number, code: number, error: number) =>
    new Uint8Array(2 * size).fill(code, 0, size).fill(error, size);
  throughMemo<CoastValues>(land, `c${z < 9 ? "~" : ""}${box.zs}`, z, box, wanted, 0, take, plain, (rect) => {
    const worked = around(land, rect);
    const planes = coastClasses(land, z, worked);
    used.push(planes.classes, planes.errors, planes.held);
    const unheld = countUnheld(planes.held, worked);
    return (square) => {
      const isWhole = unheld(grown(square, rect.x0 - worked.x0)) === 0;
      const size = square.w * square.h;
      const values = new Uint8Array((isWhole ? 2 : 3) * size);
      copyTexels(planes.classes, worked, values.subarray(0, size), square);
      copyTexels(planes.errors, worked, values.subarray(size, 2 * size), square);
      if (!isWhole) copyTexels(planes.held, worked, values.subarray(2 * size), square);
      return { values, isWhole };
    };
  });
  letArraysGo(used);
}

/** Counts the texels within a part of the box that the land map does not answer. */
function countUnheld(held: Uint8Array, box: TexelBox): (part: TexelBox) => number {
  if (!held.includes(0)) return () => 0;
  const side = box.w + 1;
  const sums = new Int32Array(side * (box.h + 1));
  for (let j = 0; j < box.h; j += 1) {
    let row = 0;
    for (let i = 0; i < box.w; i += 1) {
      row += 1 - (held[j * box.w + i] as number);
      sums[(j + 1) * side + i + 1] = (sums[j * side + i + 1] as number) + row;
    }
  }
  const sumAt = (x: number, y: number) => sums[(y - box.y0) * side + x - box.x0] as number;
  return ({ x0, y0, w, h }) => sumAt(x0 + w, y0 + h) - sumAt(x0, y0 + h) - sumAt(x0 + w, y0) + sumAt(x0, y0);
}

/** What is worked out for a rectangle, square by square, and whether it can change before the next release. */
type SquareValues<Values> = (square: TexelBox) => { readonly values: Values; readonly isWhole: boolean };

/** The values of a square that has one class alone, as far about it as they depend on the land. */
type PlainValues<Values> = (size: number, code: number, error: number) => Values;

/**
 * Most squares of a sea or a large island have one class alone: they need no work, and share their values. Nothing for any
 * other.
 */
function plainSquares<Values>(
  land: WorkedLand,
  z: number,
  box: TexelBox,
  reach: number,
  plain: PlainValues<Values>,
): (square: TexelBox) => Values | undefined {
  const { tiles } = land;
  const margin = coastMargin(box);
  const about = grown(box, landTileSize(box.zs) + reach + margin);
  if (z < LAND_GATE_Z || majorityReach(about, shoreErrors(tiles, about).most) > margin) return () => undefined;
  const made = new Map<number, Values>();
  return (square) => {
    const code = soleClass(tiles, around(land, grown(square, reach)));
    const { least, most } = shoreErrors(tiles, square);
    if (code === undefined || least !== most) return undefined;
    const kind = 256 * code + most;
    const values = made.get(kind) ?? plain(square.w * square.h, code, most);
    made.set(kind, values);
    return values;
  };
}

/** Takes each square from the memo, and works out together what is missing. `reach`: of the work beyond its classes. */
export function throughMemo<Values extends Planes>(
  land: WorkedLand,
  kind: string,
  z: number,
  box: TexelBox,
  wanted: Uint8Array | undefined,
  reach: number,
  take: (values: Values, square: TexelBox) => void,
  plain: PlainValues<Values>,
  workOut: (rect: TexelBox) => SquareValues<Values>,
): void {
  const grid = squaresOver(box);
  const epoch = epochOf(land);
  const one = (column: number, row: number) => squareBox(box.zs, grid, { column, row, columns: 1, rows: 1 });
  const keyOf = ({ x0, y0 }: TexelBox) => `${kind}/${x0 / grid.side}/${y0 / grid.side}`;
  /** All that a square's values depend on. */
  const sourceOf = (square: TexelBox) => around(land, grown(square, reach));

  const keep = (square: TexelBox, values: Values, isWhole: boolean) => {
    const lasts = isWhole && !isStaleBox(land, sourceOf(square));
    const held = lasts ? "" : landAndCoastKey(land, { z }, sourceOf(square));
    land.memo.set(keyOf(square), epoch, held, values);
    take(values, square);
  };

  const missing = new Uint8Array(grid.columns * grid.rows);
  const eachMissing = (rect: SquareRect, visit: (square: TexelBox, at: number) => void) => {
    for (let row = rect.row; row < rect.row + rect.rows; row += 1) {
      for (let column = rect.column; column < rect.column + rect.columns; column += 1) {
        const at = row * grid.columns + column;
        if (missing[at] === 1) visit(one(column, row), at);
      }
    }
  };
  for (let row = 0; row < grid.rows; row += 1) {
    for (let column = 0; column < grid.columns; column += 1) {
      const at = row * grid.columns + column;
      if (wanted && wanted[at] !== 1) continue;
      const square = one(column, row);
      const kept = land.memo.get<Values>(keyOf(square), epoch, () => landAndCoastKey(land, { z }, sourceOf(square)));
      if (kept) take(kept.values, square);
      else missing[at] = 1;
    }
  }
  const plainOf = plainSquares(land, z, box, reach, plain);
  for (const rect of rectanglesOf(missing, grid)) {
    eachMissing(rect, (square, at) => {
      const values = plainOf(square);
      if (!values) return;
      missing[at] = 0;
      keep(square, values, true);
    });
    const left = stillMissing(missing, grid, rect);
    if (!left) continue;
    const valuesOf = workOut(squareBox(box.zs, grid, left));
    eachMissing(left, (square) => {
      const { values, isWhole } = valuesOf(square);
      land.memo.noteMade(keyOf(square));
      keep(square, values, isWhole);
    });
  }
}
