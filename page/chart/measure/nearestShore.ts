// The shore nearest to a point of the screen, found in the field of the depth chart that is drawn there.
import { SENTINEL } from "../../../src/chart/field/fieldCodes.ts";
import type { FrameField } from "../depth/depthLayer.ts";
import type { ScreenPoint } from "../map/chartHost.ts";

/** `inside`: the point itself is on land. */
export type NearestShore =
  | { readonly kind: "hit"; readonly point: ScreenPoint; readonly distPx: number; readonly inside: boolean }
  | { readonly kind: "miss"; readonly radiusPx: number };

/** Cells about the centre: columns `i0` to `i1`, rows `j0` to `j1`. */
interface CellBox {
  readonly i0: number;
  readonly i1: number;
  readonly j0: number;
  readonly j1: number;
  /** From the centre to its nearest cell, squared. */
  readonly d2: number;
}

interface RingBlock extends CellBox {
  readonly parts: readonly CellBox[];
}

const PART_CELLS = 16;
const BLOCK_CELLS = 4 * PART_CELLS;
/** A sixteenth halving of the largest search lies far below a pixel. */
const REFINEMENTS = 16;

/** Where no shore is found, so many places on each side are asked whether the chart tells of them at all. */
const SEEN_STEPS = 16;

const isLand = (value: number) => value >= SENTINEL && value <= 0;

const byDistance = (a: CellBox, b: CellBox) => a.d2 - b.d2;

/** The squares of a grid through the centre that reach into a box, cut to it. */
function squaresOf({ i0, i1, j0, j1 }: Omit<CellBox, "d2">, side: number): CellBox[] {
  const cuts = (from: number, to: number) => {
    const ranges: { readonly low: number; readonly high: number; readonly gap: number }[] = [];
    for (let start = Math.floor(from / side) * side; start <= to; start += side) {
      const low = Math.max(start, from);
      const high = Math.min(start + side - 1, to);
      ranges.push({ low, high, gap: low <= 0 && high >= 0 ? 0 : Math.min(Math.abs(low), Math.abs(high)) });
    }
    return ranges;
  };
  const rows = cuts(j0, j1);
  return cuts(i0, i1).flatMap((column) =>
    rows.map((row) => ({
      ...{ i0: column.low, i1: column.high, j0: row.low, j1: row.high },
      d2: column.gap ** 2 + row.gap ** 2,
    })),
  );
}

const ringsOf = new Map<number, readonly RingBlock[]>();

/** The blocks that a search of this radius visits, the nearest first. Worked out once for each radius. */
export function shoreRingBlocks(radius: number): readonly RingBlock[] {
  const known = ringsOf.get(radius);
  if (known) return known;
  const isNear = ({ d2 }: CellBox) => d2 <= radius ** 2;
  const blocks = squaresOf({ i0: -radius, i1: radius, j0: -radius, j1: radius }, BLOCK_CELLS)
    .filter(isNear)
    .map((block) => ({ ...block, parts: squaresOf(block, PART_CELLS).filter(isNear).sort(byDistance) }))
    .sort(byDistance);
  ringsOf.set(radius, blocks);
  return blocks;
}

/** Null where the chart says nothing of the point. `step`: of a cell, in pixels; `radius`: in cells. */
export function nearestShore(
  field: FrameField,
  { x, y }: ScreenPoint,
  step: number,
  radius: number,
): NearestShore | null {
  const here = field.at(x, y);
  if (here < SENTINEL) return null;
  if (isLand(here)) return { kind: "hit", point: { x, y }, distPx: 0, inside: true };
  const cell = nearestLandCell(field, { x, y }, step, radius);
  if (cell) return refined(field, { x, y }, { x: x + cell.i * step, y: y + cell.j * step }, step);
  const radiusPx = seenCells(field, { x, y }, step, radius) * step;
  return radiusPx > 0 ? { kind: "miss", radiusPx } : null;
}

/** How far about the point nothing lies beyond the picture's edge, or in a gap of it: there may be a shore. */
function seenCells(field: FrameField, { x, y }: ScreenPoint, step: number, radius: number): number {
  const apart = radius / SEEN_STEPS;
  const offsets = Array.from({ length: 2 * SEEN_STEPS + 1 }, (_, n) => (n - SEEN_STEPS) * apart);
  const values = field.grid(
    offsets.map((i) => x + i * step),
    offsets.map((j) => y + j * step),
  );
  const unseen = offsets.flatMap((j, row) =>
    offsets.flatMap((i, column) => {
      const value = values[row * offsets.length + column] ?? SENTINEL - 1;
      return value < SENTINEL ? [Math.hypot(i, j) - apart] : [];
    }),
  );
  return Math.min(radius, ...unseen);
}

interface Cell {
  readonly i: number;
  readonly j: number;
  readonly d2: number;
}

function nearestLandCell(field: FrameField, { x, y }: ScreenPoint, step: number, radius: number): Cell | null {
  const hasLand = ({ i0, i1, j0, j1 }: CellBox) =>
    field.landPossible(x + i0 * step, y + j0 * step, x + i1 * step, y + j1 * step);
  let best: Cell | null = null;
  for (const block of shoreRingBlocks(radius)) {
    if (best && block.d2 > best.d2) break;
    if (!hasLand(block)) continue;
    for (const part of block.parts) {
      if (best && part.d2 > best.d2) break;
      if (hasLand(part)) best = nearestIn(field, { x, y }, step, radius, part, best);
    }
  }
  return best;
}

/** Of cells that are equally near the upper one wins, then the left one: the same shore is found each time. */
function nearestIn(
  field: FrameField,
  { x, y }: ScreenPoint,
  step: number,
  radius: number,
  { i0, i1, j0, j1 }: CellBox,
  found: Cell | null,
): Cell | null {
  const across = (from: number, to: number, start: number) =>
    Array.from({ length: to - from + 1 }, (_, n) => start + (from + n) * step);
  const values = field.grid(across(i0, i1, x), across(j0, j1, y));
  let best = found;
  let at = 0;
  for (let j = j0; j <= j1; j++) {
    for (let i = i0; i <= i1; i++, at++) {
      if (!isLand(values[at] ?? SENTINEL - 1)) continue;
      const d2 = i * i + j * j;
      if (d2 > radius * radius) continue;
      const isBetter = !best || d2 < best.d2 || (d2 === best.d2 && (j < best.j || (j === best.j && i < best.i)));
      if (isBetter) best = { i, j, d2 };
    }
  }
  return best;
}

/** Halves the way from the water to the land until the two lie side by side. */
function refined(field: FrameField, from: ScreenPoint, cell: ScreenPoint, step: number): NearestShore {
  let water = from;
  let land = cell;
  for (let n = 0; n < REFINEMENTS && Math.hypot(land.x - water.x, land.y - water.y) > step; n++) {
    const middle = { x: (water.x + land.x) / 2, y: (water.y + land.y) / 2 };
    if (isLand(field.at(middle.x, middle.y))) land = middle;
    else water = middle;
  }
  return { kind: "hit", point: land, distPx: Math.hypot(land.x - from.x, land.y - from.y), inside: false };
}
