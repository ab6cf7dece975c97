// The rows of a frame's mosaics that one strip of it reads, so that a render worker is sent no more.
import { marginOf, sampleBox } from "../frame/frameGeometry.ts";
import type { Mosaic, MosaicLayout } from "../frame/plannedFrame.ts";
import type { ChartFrame } from "./chartFrame.ts";

/** Texels about a cell that can change a value in it: the shore signs of its neighbours look three texels further. */
const REACH = 5;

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
  const texelRow = (y: number, { zs }: MosaicLayout) => ((y >> (data.z - zs)) - 2048) >> 12;
  const rows = data.mosaics.map((mosaic) => {
    const first = Math.max(0, texelRow(top, mosaic) - mosaic.y0 - 1 - REACH);
    const last = Math.min(mosaic.h - 1, texelRow(bottom, mosaic) - mosaic.y0 + 2 + REACH);
    return last < first ? { first: 0, count: 0 } : { first, count: last - first + 1 };
  });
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
