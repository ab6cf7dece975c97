// One depth for each pixel of a frame and of a margin about it. Whoever paints, masks or answers reads nothing else.
import { inClear, inCore, inRects } from "../depthSample.ts";
import { marginOf, samplePos } from "../frame/frameGeometry.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import { work } from "../work.ts";
import { sampleArea } from "./areaSampler.ts";
import type { ChartFrame } from "./chartFrame.ts";
import { FREE_MIN, LOADING, OUTSIDE, SENTINEL, UNKNOWN } from "./fieldCodes.ts";
import { sampleLine } from "./lineSampler.ts";
import { CORE_NOWHERE, CORE_SOMEWHERE, type MosaicEntry, PainterScratch } from "./painterScratch.ts";

/** Positions are in quanta; a frame tile has so many bits of them. */
const TILE_BITS = 20;

/** The value at a place of the frame; `scratch.held` is 1 where a high point is held there. */
export function fieldAt(scratch: PainterScratch, x: number, y: number): number {
  const { data } = scratch.frame;
  if (y < data.worldY[0] || y >= data.worldY[1]) {
    scratch.held = 0;
    return OUTSIDE;
  }
  const col = (x >> TILE_BITS) - data.ftx0;
  const row = (y >> TILE_BITS) - data.fty0;
  let value = UNKNOWN;
  let core = CORE_SOMEWHERE;
  if (col >= 0 && col < data.ftw && row >= 0 && row < data.fth) {
    const tile = row * data.ftw + col;
    value = sampleMosaic(scratch, data.tileMosaic[tile] as number, x, y);
    core = scratch.tileCores[tile] as number;
  }
  if (value === UNKNOWN && (core === CORE_NOWHERE || (core === CORE_SOMEWHERE && !inCore(data, x, y)))) {
    value = sampleMosaic(scratch, data.base, x, y);
  }
  if (scratch.hasHoles && (value === UNKNOWN || value >= FREE_MIN)) value = holeRule(scratch, value, x, y);
  if (value < SENTINEL) scratch.held = 0;
  return value;
}

function sampleMosaic(scratch: PainterScratch, k: number, x: number, y: number): number {
  const mosaic = scratch.entries[k] as MosaicEntry;
  return scratch.line ? sampleLine(scratch, mosaic, x, y) : sampleArea(scratch, mosaic, x, y);
}

/** What becomes of missing depths and of unsurveyed water where tiles are loading, failed, or left to official charts. */
function holeRule({ frame: { data } }: PainterScratch, value: number, x: number, y: number): number {
  if (inRects(data.loading, x, y)) return LOADING;
  if (inRects(data.failed, x, y)) return UNKNOWN;
  return value === UNKNOWN && inClear(data, x, y) ? OUTSIDE : value;
}

/**
 * Fills the field's rows `row0` to `row1` - 1, margin and all. `firstRow`: the row that `out` begins with. `held` gets 1
 * for each pixel where a high point is held.
 */
export function depthRows(
  scratch: PainterScratch,
  out: Int32Array,
  row0: number,
  row1: number,
  firstRow = 0,
  held?: Uint8Array,
): void {
  const { geo } = scratch.frame;
  const margin = marginOf(geo);
  const across = geo.width + 2 * margin;
  for (let row = row0; row < row1; row += 1) {
    // Whole quanta a pixel: steps from the row's first pixel meet each pixel's own place exactly.
    let [x, y] = samplePos(geo, -margin, row - margin);
    const start = (row - firstRow) * across;
    for (let at = start; at < start + across; at += 1) {
      out[at] = fieldAt(scratch, x, y);
      if (held) held[at] = scratch.held;
      x += geo.a;
      y += geo.c;
    }
  }
}

/** The whole field. `line`: the one that contour lines are drawn from. */
export function referenceField(
  frame: ChartFrame,
  texels: readonly Mosaic[],
  held?: Uint8Array,
  line = false,
): Int32Array<ArrayBuffer> {
  work.depthFields += 1;
  const { geo } = frame;
  const rows = geo.height + 2 * marginOf(geo);
  const field = new Int32Array((geo.width + 2 * marginOf(geo)) * rows);
  depthRows(new PainterScratch(frame, texels, line), field, 0, rows, 0, held);
  return field;
}
