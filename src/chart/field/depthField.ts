// One depth for each pixel of a frame and of a margin about it. Whoever paints, masks or answers reads nothing else.
import { inClear, inCore, inRects } from "../depthSample.ts";
import { marginOf, type PixelRect, samplePos } from "../frame/frameGeometry.ts";
import { frameTileAt, TILE_QUANTA } from "../frame/framePlaces.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import { work } from "../work.ts";
import { type FieldValues, type PixelRun, sampleArea } from "./areaSampler.ts";
import type { ChartFrame } from "./chartFrame.ts";
import { FREE_MIN, LOADING, OUTSIDE, SENTINEL, UNKNOWN } from "./fieldCodes.ts";
import { sampleLine } from "./lineSampler.ts";
import { CORE_EVERYWHERE, CORE_NOWHERE, CORE_SOMEWHERE, type MosaicEntry, PainterScratch } from "./painterScratch.ts";

const one = { values: new Int32Array(1), held: null };

/** The value at a place of the frame. */
export function fieldAt(scratch: PainterScratch, x: number, y: number): number {
  fillRun(scratch, { x, y, stepX: 0, stepY: 0 }, one, 0, 1);
  return one.values[0] as number;
}

/** Fills a box of the field, margin and all. `firstRow`: the row that `into` begins with. */
export function fillBox(
  scratch: PainterScratch,
  into: FieldValues,
  { x0, x1, y0, y1 }: PixelRect,
  firstRow: number,
): void {
  const { geo } = scratch.frame;
  const margin = marginOf(geo);
  const across = geo.width + 2 * margin;
  const run = { x: 0, y: 0, stepX: geo.a, stepY: geo.c };
  // Whole quanta a pixel: steps from the first one meet each pixel's own place exactly.
  let [x, y] = samplePos(geo, x0 - margin, y0 - margin);
  for (let row = y0; row < y1; row += 1) {
    run.x = x;
    run.y = y;
    const start = (row - firstRow) * across;
    fillRun(scratch, run, into, start + x0, start + x1);
    x += geo.b;
    y += geo.d;
  }
}

/** Fills the pixels of a run, one frame tile after the other: within a tile one mosaic serves them all. */
function fillRun(scratch: PainterScratch, run: PixelRun, into: FieldValues, from: number, to: number): void {
  const { data } = scratch.frame;
  const [north, south] = data.worldY;
  const { stepX, stepY } = run;
  for (let at = from; at < to; ) {
    const { x, y } = run;
    const left = x & -TILE_QUANTA;
    const top = y & -TILE_QUANTA;
    if (y < north || y >= south) {
      const end = Math.min(to, at + stepsWithin(y, stepY, y < north ? -Infinity : south, y < north ? north : Infinity));
      into.values.fill(OUTSIDE, at, end);
      into.held?.fill(0, at, end);
      run.x += (end - at) * stepX;
      run.y += (end - at) * stepY;
      at = end;
      continue;
    }
    const end = Math.min(
      to,
      at + stepsWithin(x, stepX, left, left + TILE_QUANTA),
      at + stepsWithin(y, stepY, Math.max(north, top), Math.min(south, top + TILE_QUANTA)),
    );
    fillTile(scratch, run, into, at, end);
    run.x = x + (end - at) * stepX;
    run.y = y + (end - at) * stepY;
    at = end;
  }
}

/** How many steps stay from `low` to below `high`, the place itself counted. */
function stepsWithin(place: number, step: number, low: number, high: number): number {
  if (step === 0) return Infinity;
  return 1 + Math.floor(step > 0 ? (high - 1 - place) / step : (place - low) / -step);
}

function fillTile(scratch: PainterScratch, run: PixelRun, into: FieldValues, from: number, to: number): void {
  const { data } = scratch.frame;
  const { values, held } = into;
  const sample = scratch.line ? sampleLine : sampleArea;
  const tile = frameTileAt(data, run.x, run.y);
  let core = CORE_SOMEWHERE;
  scratch.isPlain = true;
  if (tile >= 0) {
    core = scratch.tileCores[tile] as number;
    const mosaic = scratch.entries[data.tileMosaic[tile] as number] as MosaicEntry;
    sample(scratch, mosaic.open(), run, into, from, to);
  } else {
    values.fill(UNKNOWN, from, to);
    held?.fill(0, from, to);
    scratch.isPlain = false;
  }
  if (scratch.isPlain) return;
  scratch.isSurveyed = false;
  const needsBase = core !== CORE_EVERYWHERE;
  if (!needsBase && !scratch.hasHoles) return;
  const place = { x: 0, y: 0, stepX: 0, stepY: 0 };
  for (let at = from; at < to; at += 1) {
    const value = values[at] as number;
    if (value !== UNKNOWN && value < FREE_MIN) continue;
    place.x = run.x + (at - from) * run.stepX;
    place.y = run.y + (at - from) * run.stepY;
    if (value === UNKNOWN && needsBase && (core === CORE_NOWHERE || !inCore(data, place.x, place.y))) {
      sample(scratch, (scratch.entries[data.base] as MosaicEntry).open(), place, into, at, at + 1);
    }
    if (!scratch.hasHoles) continue;
    values[at] = holeRule(scratch, values[at] as number, place.x, place.y);
    if (held && (values[at] as number) < SENTINEL) held[at] = 0;
  }
}

/** What becomes of missing depths and of unsurveyed water where tiles are loading, failed, or left to official charts. */
function holeRule({ frame: { data } }: PainterScratch, value: number, x: number, y: number): number {
  if (value !== UNKNOWN && value < FREE_MIN) return value;
  if (inRects(data.loading, x, y)) return LOADING;
  if (inRects(data.failed, x, y)) return UNKNOWN;
  return value === UNKNOWN && inClear(data, x, y) ? OUTSIDE : value;
}

/** The whole field. `line`: the one that contour lines are drawn from. */
export function referenceField(
  frame: ChartFrame,
  texels: readonly Mosaic[],
  held: Uint8Array | null = null,
  line = false,
): Int32Array<ArrayBuffer> {
  work.depthFields += 1;
  const { geo } = frame;
  const across = geo.width + 2 * marginOf(geo);
  const rows = geo.height + 2 * marginOf(geo);
  const values = new Int32Array(across * rows);
  fillBox(new PainterScratch(frame, texels, line), { values, held }, { x0: 0, x1: across, y0: 0, y1: rows }, 0);
  return values;
}
