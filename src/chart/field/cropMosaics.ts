// The part of a frame's mosaics that a strip or a box of it reads, so that nothing more is sent or looked through.
import { type FrameRange, marginOf, sampleBox } from "../frame/frameGeometry.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import type { ChartFrame } from "./chartFrame.ts";

/** Texels about a cell that can change a value in it: the shore signs of its neighbours look three texels further. */
const REACH = 5;

interface TexelRun {
  readonly first: number;
  readonly count: number;
}

/** The texels of a mosaic's row or column that places between two others are read from. */
function texelsRead(from: number, to: number, dz: number, start: number, size: number): TexelRun {
  const texel = (quanta: number) => ((quanta >> dz) - 2048) >> 12;
  const first = Math.max(0, texel(from) - start - 1 - REACH);
  const last = Math.min(size - 1, texel(to) - start + 2 + REACH);
  return last < first ? { first: 0, count: 0 } : { first, count: last - first + 1 };
}

/** `row0` to `row1` - 1 are rows of the picture. The mosaics given back are copies. */
export function cropMosaicRows(
  frame: ChartFrame,
  texels: readonly Mosaic[],
  row0: number,
  row1: number,
): { frame: ChartFrame; mosaics: Int32Array<ArrayBuffer>[] } {
  const { geo, data } = frame;
  const margin = marginOf(geo);
  const lastRow = Math.min(geo.height + 2 * margin, row1 + 2 * margin) - 1 - margin;
  const [, , top, bottom] = sampleBox(geo, -margin, geo.width + margin - 1, row0 - margin, lastRow);
  const rows = data.mosaics.map((mosaic) => texelsRead(top, bottom, data.z - mosaic.zs, mosaic.y0, mosaic.h));
  const mosaics = data.mosaics.map((mosaic, k) => {
    const { first = 0, count = 0 } = rows[k] ?? {};
    return { ...mosaic, y0: mosaic.y0 + first, h: count };
  });
  return {
    frame: { ...frame, data: { ...data, mosaics } },
    mosaics: texels.map((mosaic, k) => {
      const { w = 0 } = data.mosaics[k % data.mosaics.length] ?? {};
      const { first = 0, count = 0 } = rows[k % rows.length] ?? {};
      return mosaic.slice(first * w, (first + count) * w);
    }),
  };
}

/** The mosaics as far as places within a range are read from them. The mosaics given back are copies. */
export function cropMosaicBox(
  frame: ChartFrame,
  texels: readonly Mosaic[],
  [left, right, top, bottom]: FrameRange,
): { frame: ChartFrame; mosaics: Int32Array<ArrayBuffer>[] } {
  const { data } = frame;
  const parts = data.mosaics.map((layout, k) => {
    const { zs, x0, y0, w, h } = layout;
    const cols = texelsRead(left, right, data.z - zs, x0, w);
    const rows = texelsRead(top, bottom, data.z - zs, y0, h);
    const mosaic = new Int32Array(cols.count * rows.count);
    for (let row = 0; row < rows.count; row += 1) {
      const from = (rows.first + row) * w + cols.first;
      mosaic.set(texels[k]?.subarray(from, from + cols.count) ?? [], row * cols.count);
    }
    return { mosaic, layout: { zs, x0: x0 + cols.first, y0: y0 + rows.first, w: cols.count, h: rows.count } };
  });
  return {
    frame: { ...frame, data: { ...data, mosaics: parts.map(({ layout }) => layout) } },
    mosaics: parts.map(({ mosaic }) => mosaic),
  };
}
