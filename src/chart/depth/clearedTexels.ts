// The texels of a mosaic that surveys leave to the official charts of a display.
import { type PolygonSet, polygonsMeetBox, polysCoverBox, prepared } from "../../rings.ts";
import { Q } from "../depthCodes.ts";
import type { MosaicLayout, SampledFrame } from "../frame/plannedFrame.ts";

/** Surveys reach so many texels into a chart's outline, so that no gap shows at its edge. */
const CLEAR_REACH = 8;
const BLOCK = 256;
const SMALLEST = 4;

/** First and past the last column, then row. */
export type TexelRect = readonly [i0: number, i1: number, j0: number, j1: number];

/** Rectangles that lie wholly inside one outline, `reach` texels or more from its edge. */
export function clearedTexels(frame: SampledFrame, mosaic: MosaicLayout, reach = CLEAR_REACH): TexelRect[] {
  const rects: TexelRect[] = [];
  if (frame.clears.length === 0) return rects;
  const { x0, y0, w, h } = mosaic;
  const texel = Q * 2 ** (frame.z - mosaic.zs);
  const look = (i: number, j: number, size: number, outlines: readonly PolygonSet[]): void => {
    const [i1, j1] = [Math.min(w, i + size), Math.min(h, j + size)];
    if (i >= i1 || j >= j1) return;
    const box = [
      (x0 + i - reach) * texel,
      (y0 + j - reach) * texel,
      (x0 + i1 + reach) * texel,
      (y0 + j1 + reach) * texel,
    ] as const;
    if (outlines.some((outline) => polysCoverBox(outline, box))) {
      rects.push([i, i1, j, j1]);
    } else if (size > SMALLEST) {
      const near = outlines.filter((outline) => polygonsMeetBox(prepared(outline), box));
      if (near.length === 0) return;
      const half = size / 2;
      for (const [dx, dy] of [
        [0, 0],
        [half, 0],
        [0, half],
        [half, half],
      ] as const) {
        look(i + dx, j + dy, half, near);
      }
    }
  };
  for (let j = 0; j < h; j += BLOCK) for (let i = 0; i < w; i += BLOCK) look(i, j, BLOCK, frame.clears);
  return rects;
}

/** For each row the spans from a column to past another, in order and apart. Nothing without rectangles. */
export function rowSpans(rects: readonly TexelRect[], h: number): number[][] {
  if (rects.length === 0) return [];
  const rows = Array.from({ length: h }, (): number[] => []);
  for (const [i0, i1, j0, j1] of [...rects].sort((a, b) => a[0] - b[0])) {
    for (let j = j0; j < j1; j += 1) {
      const spans = rows[j];
      if (!spans) continue;
      const end = spans.at(-1);
      if (end !== undefined && i0 <= end) spans[spans.length - 1] = Math.max(end, i1);
      else spans.push(i0, i1);
    }
  }
  return rows;
}
