// As much of a frame's mosaics as one part of it reads, so that nothing more is sent to a render worker or looked through.
import { usedInt32 } from "../depth/spareArrays.ts";
import { type FrameRange, marginOf, sampleBox } from "../frame/frameGeometry.ts";
import { texelBefore } from "../frame/framePlaces.ts";
import type { Mosaic, MosaicLayout } from "../frame/plannedFrame.ts";
import type { ChartFrame } from "./chartFrame.ts";

/** Texels about a cell that can change a value in it: the shore signs of its neighbours look three texels further. */
const REACH = 5;

/** Texels from `first` on, of a mosaic's columns or rows. */
interface Span {
  readonly first: number;
  readonly count: number;
}

interface CroppedFrame {
  readonly frame: ChartFrame;
  readonly mosaics: Int32Array<ArrayBuffer>[];
}

/** `row0` to `row1` - 1 are rows of the picture. The mosaics given back are copies. */
export function cropMosaicRows(frame: ChartFrame, texels: readonly Mosaic[], row0: number, row1: number): CroppedFrame {
  const { geo } = frame;
  const margin = marginOf(geo);
  const lastRow = Math.min(geo.height + 2 * margin, row1 + 2 * margin) - 1 - margin;
  const range = sampleBox(geo, -margin, geo.width + margin - 1, row0 - margin, lastRow);
  return cropMosaicBox(frame, texels, range);
}

/** For places within a range of the frame. */
export function cropMosaicBox(
  frame: ChartFrame,
  texels: readonly Mosaic[],
  [left, right, top, bottom]: FrameRange,
): CroppedFrame {
  const { data } = frame;
  const span = (from: number, to: number, { zs }: MosaicLayout, start: number, size: number): Span => {
    const texel = (quanta: number) => texelBefore(quanta, data.z - zs) - start;
    const first = Math.max(0, texel(from) - 1 - REACH);
    const last = Math.min(size - 1, texel(to) + 2 + REACH);
    return last < first ? { first: 0, count: 0 } : { first, count: last - first + 1 };
  };
  const parts = data.mosaics.map((mosaic) => ({
    w: mosaic.w,
    columns: span(left, right, mosaic, mosaic.x0, mosaic.w),
    rows: span(top, bottom, mosaic, mosaic.y0, mosaic.h),
  }));
  const mosaics = data.mosaics.map((mosaic, k) => {
    const { columns, rows } = parts[k] ?? {};
    if (!columns || !rows) return mosaic;
    return {
      ...mosaic,
      x0: mosaic.x0 + columns.first,
      y0: mosaic.y0 + rows.first,
      w: columns.count,
      h: rows.count,
    };
  });
  return {
    frame: { ...frame, data: { ...data, mosaics } },
    mosaics: texels.map((mosaic, k) => {
      const part = parts[k % parts.length];
      return part ? cut(mosaic, part.w, part.columns, part.rows) : new Int32Array();
    }),
  };
}

function cut(mosaic: Mosaic, w: number, columns: Span, rows: Span): Int32Array<ArrayBuffer> {
  const out = usedInt32(columns.count * rows.count);
  if (columns.count === w) {
    out.set(mosaic.subarray(rows.first * w, (rows.first + rows.count) * w));
    return out;
  }
  for (let j = 0; j < rows.count; j += 1) {
    const start = (rows.first + j) * w + columns.first;
    out.set(mosaic.subarray(start, start + columns.count), j * columns.count);
  }
  return out;
}
