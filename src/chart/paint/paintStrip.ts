// Paints some rows of a frame: their depths, their colours, and what the page wants to know of them.

import { letArraysGo, usedInt32 } from "../depth/spareArrays.ts";
import type { ChartFrame } from "../field/chartFrame.ts";
import { FREE_OCEAN_V, SENTINEL, UNKNOWN } from "../field/fieldCodes.ts";
import { PainterScratch } from "../field/painterScratch.ts";
import { LAND_BYTE } from "../field/sharedNumbers.ts";
import { type FrameGeometry, marginOf, type PixelRect } from "../frame/frameGeometry.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import type { PaintedStrip } from "./bandPainter.ts";
import { engravedPainter } from "./engravedPainter.ts";
import { allDepths, type PaintedDepths, PlainDepths, type TurningDepths } from "./plainDepths.ts";
import { standardPainter } from "./standardPainter.ts";
import { waterLevels } from "./waterLines.ts";

/** Missing depths are told for blocks of so many pixels a side. */
export const UNKNOWN_BLOCK = 8;

/**
 * The picture without the `ext` pixels on each side; x1 and y1 are exclusive. With `ext` 16 and
 * width 288, columns 16 to 271 are shown.
 */
export const viewBox = ({ ext, width, height }: FrameGeometry): PixelRect => ({
  x0: ext,
  x1: width - ext,
  y0: ext,
  y1: height - ext,
});

/** Rows `row0` to `row1` - 1 of the picture. `view`: the pixels that are shown, where the frame is a part of another. */
export function paintStrip(
  frame: ChartFrame,
  texels: readonly Mosaic[],
  row0: number,
  row1: number,
  withField = false,
  view = viewBox(frame.geo),
): PaintedStrip {
  const { geo, data, paint } = frame;
  const margin = marginOf(geo);
  const across = geo.width + 2 * margin;
  // Frame row y lies in field row y + margin, so a strip needs `margin` more field rows at either
  // end. Rows 128 to 255 with a margin of 4 take field rows 128 to 263.
  const bottom = row1 + 2 * margin;
  // Lines of the standard look and its seam reach less far than the margin.
  const unread = paint.eng ? 0 : margin - Math.max(paint.isoR, paint.seamR);
  // A caller that wants the field gets each pixel's own depth; otherwise one depth may stand for
  // many, which is enough to paint from.
  const depthRows = (line: boolean, turning: TurningDepths): PaintedDepths => {
    const scratch = new PainterScratch(frame, texels, line);
    const depths = withField
      ? allDepths(scratch, row0, bottom)
      : new PlainDepths(scratch, row0, bottom, unread, turning);
    scratch.close();
    return depths;
  };
  const hasLines = texels.length > data.mosaics.length;
  const contours = paint.eng?.levels ?? paint.lines;
  const waterLines = paint.eng ? waterLevels(geo, paint.eng) : [];
  // Contours are turning depths here only when the lines are read from this field too; with a line
  // field of their own they would split boxes for nothing.
  const field = depthRows(false, {
    depths: [1, paint.vs, paint.shallow, ...waterLines, ...(hasLines ? [] : contours)],
    distances: [FREE_OCEAN_V, ...waterLines],
  });
  const lineField = hasLines ? depthRows(true, { depths: [paint.shallow, ...contours], distances: [] }) : field;
  const out = usedInt32(geo.width * (row1 - row0));
  const strip = {
    frame,
    field,
    lineField,
    fieldRow0: row0,
    out,
    outRow0: row0,
  };
  (paint.eng ? engravedPainter : standardPainter)(strip, row0, row1);

  // Joined strips give each row of the field once: the first and the last have the margins too.
  const first = row0 === 0 ? 0 : margin;
  // With height 256, margin 4 and strips of 128 rows, the first gives field rows 0 to 131 and the
  // second 132 to 263: 264 in all, none twice.
  const last = row1 === geo.height ? row1 - row0 + 2 * margin : row1 - row0 + margin;
  const painted = {
    rgba: new Uint8ClampedArray(out.buffer, 0, out.byteLength),
    ...unknownBlocks(frame, field, row0, row1, view),
    ...(withField && { field: field.values.slice(first * across, last * across), fieldRow0: row0 + first }),
    ...(paint.eng && { land: landMask(frame, field.values, row1 - row0) }),
  };
  // The result holds copies taken from the field, so its arrays can go. `out` must stay, since
  // `rgba` is a view of its memory.
  letArraysGo([field.values, lineField.values]);
  return painted;
}

function landMask({ geo }: ChartFrame, field: Int32Array, rows: number): Uint8Array<ArrayBuffer> {
  const margin = marginOf(geo);
  const land = new Uint8Array(geo.width * rows);
  for (let row = 0; row < rows; row += 1) {
    const from = (row + margin) * (geo.width + 2 * margin) + margin;
    for (let x = 0; x < geo.width; x += 1) {
      const value = field[from + x] as number;
      // Values below `SENTINEL` carry no depth and positive ones are water; both keep the zero
      // that the array began with.
      if (value >= SENTINEL && value <= 0) land[row * geo.width + x] = LAND_BYTE;
    }
  }
  return land;
}

function unknownBlocks(
  { geo }: ChartFrame,
  { values, isSurveyed }: PaintedDepths,
  row0: number,
  row1: number,
  view: PixelRect,
): Pick<PaintedStrip, "bits" | "hasUnknown"> {
  const margin = marginOf(geo);
  const cols = Math.ceil(geo.width / UNKNOWN_BLOCK);
  const firstBlock = Math.floor(row0 / UNKNOWN_BLOCK);
  // Blocks are counted from the frame's top, not the strip's. Rows 12 to 19 touch blocks 1 and 2,
  // so two rows of blocks are told, each judged by this strip's pixels alone.
  const bits = new Uint8Array(cols * (Math.ceil(row1 / UNKNOWN_BLOCK) - firstBlock));
  let hasUnknown = false;
  if (isSurveyed) return { bits, hasUnknown };
  for (let y = row0; y < row1; y += 1) {
    const from = (y - row0 + margin) * (geo.width + 2 * margin) + margin;
    const block = (Math.floor(y / UNKNOWN_BLOCK) - firstBlock) * cols;
    const inView = y >= view.y0 && y < view.y1;
    for (let x = 0; x < geo.width; x += 1) {
      if (values[from + x] !== UNKNOWN) continue;
      bits[block + Math.floor(x / UNKNOWN_BLOCK)] = 1;
      // The bits cover the whole width of the strip, but only a pixel inside `view` sets the flag.
      hasUnknown ||= inView && x >= view.x0 && x < view.x1;
    }
  }
  return { bits, hasUnknown };
}
