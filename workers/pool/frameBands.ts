// Cuts a frame into bands of rows that can be painted apart, and joins what was painted.
import { letArraysGo, usedInt32 } from "../../src/chart/depth/spareArrays.ts";
import type { ChartFrame } from "../../src/chart/field/chartFrame.ts";
import { type FrameGeometry, marginOf, type PixelRect } from "../../src/chart/frame/frameGeometry.ts";
import type { BandPainter, PaintedFrame, PaintedStrip } from "../../src/chart/paint/bandPainter.ts";
import { paintStrip, UNKNOWN_BLOCK } from "../../src/chart/paint/paintStrip.ts";
import { putPixels } from "../../src/chart/shift/frameShift.ts";
import { yieldTurn } from "../run/pause.ts";
import { slowed } from "../run/slowed.ts";

const LEAST_ROWS = 64;
const BANDS_EACH = 3;

/** Rows `y0` to `y1` - 1 of a frame; of a turned one perhaps only columns `x0` to `x1` - 1. */
export interface Band extends Pick<PixelRect, "y0" | "y1">, Partial<Pick<PixelRect, "x0" | "x1">> {}

/** What a render worker is asked for: the frame with as much of its mosaics as the band needs. */
export interface BandRequest extends Band {
  readonly frame: ChartFrame;
  readonly mosaics: readonly Int32Array<ArrayBuffer>[];
  readonly withField: boolean;
  /** The pixels that are shown, where the frame is a part of another. */
  readonly view?: PixelRect;
  /** Memory for the picture: that of an earlier one, mostly. */
  readonly room: ArrayBuffer;
  readonly type?: never;
}

export interface PaintedBand extends PaintedStrip {
  readonly ms: number;
  /** What a render worker was sent, for the next band's. */
  readonly spent?: readonly ArrayBuffer[];
}

/** Three for each of so many painters. Each begins with a row of the blocks that tell where data lacks. */
export function bandRows(height: number, painters = 1): Band[] {
  const rows = Math.max(LEAST_ROWS, Math.ceil(height / (painters * BANDS_EACH) / UNKNOWN_BLOCK) * UNKNOWN_BLOCK);
  return Array.from({ length: Math.ceil(height / rows) }, (_, i) => ({
    y0: i * rows,
    y1: Math.min(height, (i + 1) * rows),
  }));
}

/**
 * As many pieces of a turned frame, but nearly square: the texels about a long strip that lies askew are many times those
 * under it. Nothing where the frame cannot be cut so.
 */
export function squarePieces({ width, height, b, c }: FrameGeometry, painters: number): Required<Band>[] | undefined {
  if ((b === 0 && c === 0) || width % 2 === 1 || height % 2 === 1) return undefined;
  const columns = cuts(width, painters);
  return cuts(height, BANDS_EACH).flatMap(([y0, y1]) => columns.map(([x0, x1]) => ({ x0, x1, y0, y1 })));
}

/** Each part begins with a block. */
function cuts(size: number, parts: number): [from: number, to: number][] {
  const step = Math.max(LEAST_ROWS, Math.ceil(size / parts / UNKNOWN_BLOCK) * UNKNOWN_BLOCK);
  return Array.from({ length: Math.ceil(size / step) }, (_, i) => [i * step, Math.min(size, (i + 1) * step)]);
}

export function paintBand(
  frame: ChartFrame,
  mosaics: readonly Int32Array[],
  { y0, y1 }: Band,
  withField: boolean,
  view?: PixelRect,
): PaintedBand {
  return slowed(() => {
    const startedAt = performance.now();
    return { ...paintStrip(frame, mosaics, y0, y1, withField, view), ms: performance.now() - startedAt };
  });
}

/** The bands in the order in which they were cut. */
export function assembleBands(
  { geo }: ChartFrame,
  bands: readonly Band[],
  painted: readonly PaintedBand[],
): PaintedFrame {
  const { width, height } = geo;
  const margin = marginOf(geo);
  const across = width + 2 * margin;
  const cols = Math.ceil(width / UNKNOWN_BLOCK);
  const rows = Math.ceil(height / UNKNOWN_BLOCK);
  const pixels = usedInt32(width * height);
  const rgba = new Uint8ClampedArray(pixels.buffer, 0, pixels.byteLength);
  const bits = new Uint8Array(cols * rows);
  const field = painted[0]?.field && new Int32Array(across * (height + 2 * margin));
  const land = painted[0]?.land && new Uint8Array(width * height);
  painted.forEach((band, i) => {
    const { y0 = 0, x0 = 0, x1 = width } = bands[i] ?? {};
    putPixels(rgba, 4, width, band.rgba, x1 - x0, x0, y0);
    putPixels(bits, 1, cols, band.bits, Math.ceil((x1 - x0) / UNKNOWN_BLOCK), x0 / UNKNOWN_BLOCK, y0 / UNKNOWN_BLOCK);
    if (band.field) field?.set(band.field, (band.fieldRow0 ?? 0) * across);
    if (band.land && land) putPixels(land, 1, width, band.land, x1 - x0, x0, y0);
  });
  letArraysGo(painted.map((band) => band.rgba));
  return {
    rgba,
    mask: { block: UNKNOWN_BLOCK, cols, rows, bits },
    hasUnknown: painted.some(({ hasUnknown }) => hasUnknown),
    ...(field && { field }),
    ...(land && { land }),
    cpuMs: painted.reduce((sum, { ms }) => sum + ms, 0),
  };
}

/** Paints in this worker, where there can be no others. */
export const paintHere: BandPainter = async (frame, mosaics, withField, wanted) => {
  const bands = bandRows(frame.geo.height);
  const painted: PaintedBand[] = [];
  for (const band of bands) {
    if (painted.length > 0) await yieldTurn();
    if (!wanted(painted.length > 0)) return null;
    painted.push(paintBand(frame, mosaics, band, withField));
  }
  return slowed(() => assembleBands(frame, bands, painted));
};
