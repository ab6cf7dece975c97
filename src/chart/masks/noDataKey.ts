// Which blocks of the screen show no chart data, or meet a read that failed.
import { UNKNOWN } from "../depthCodes.ts";
import type { ChartFrame } from "../field/chartFrame.ts";
import { fieldAt } from "../field/depthField.ts";
import { type MosaicEntry, PainterScratch } from "../field/painterScratch.ts";
import { type FrameRange, sampleBox, samplePos } from "../frame/frameGeometry.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import type { BlockMask } from "../paint/bandPainter.ts";
import { UNKNOWN_BLOCK } from "../paint/paintStrip.ts";
import { work } from "../work.ts";
import { allKnown, liesInOne, meetsAny, servingMosaic, texelBoxOf } from "./texelBoxes.ts";

/** So many blocks a side are looked at together. */
const GROUP = 4;

function emptyMask({ geo }: ChartFrame, block: number): BlockMask {
  const cols = Math.ceil(geo.width / block);
  const rows = Math.ceil(geo.height / block);
  return { block, cols, rows, bits: new Uint8Array(cols * rows) };
}

export function failedBlocks(frame: ChartFrame, block = UNKNOWN_BLOCK): BlockMask {
  const mask = emptyMask(frame, block);
  const { failed } = frame.data;
  if (!failed?.length) return mask;
  for (let row = 0; row < mask.rows; row += 1) {
    for (let col = 0; col < mask.cols; col += 1) {
      if (meetsAny(failed, rangeOf(frame, col * block, row * block, block))) mask.bits[row * mask.cols + col] = 1;
    }
  }
  return mask;
}

/** What `size` pixels a side from (px, py) reach, as far as they belong to the frame. */
function rangeOf({ geo }: ChartFrame, px: number, py: number, size: number): FrameRange {
  return sampleBox(geo, px, Math.min(geo.width, px + size) - 1, py, Math.min(geo.height, py + size) - 1);
}

/** `complete` tells for each mosaic whether every texel has a depth. */
export function noDataKey(
  frame: ChartFrame,
  texels: readonly Mosaic[],
  block = UNKNOWN_BLOCK,
  complete: readonly boolean[] = [],
): BlockMask {
  const { geo, data } = frame;
  const mask = emptyMask(frame, block);
  const scratch = new PainterScratch(frame, texels);
  const surveyed = new Map<number, boolean>();
  /** Whether every texel of a mosaic has a depth of its own. */
  const isWhole = (k: number, mosaic: MosaicEntry): boolean => {
    if (!complete[k]) return false;
    let found = surveyed.get(k);
    if (found === undefined) {
      found = allKnown(mosaic, { i0: 0, i1: mosaic.w - 1, j0: 0, j1: mosaic.h - 1 }, false);
      surveyed.set(k, found);
    }
    return found;
  };
  /** Whether no pixel of the box lacks data. `strict`: without looking at single texels. */
  const isClear = (range: FrameRange, strict: boolean): boolean => {
    work.keyBlocks += 1;
    const hasFailed = meetsAny(data.failed, range);
    if (!hasFailed && !meetsAny(data.loading, range) && liesInOne(data.cores, range)) return true;
    const k = servingMosaic(data, range);
    const mosaic = k === undefined ? undefined : scratch.entries[k];
    const box = mosaic && texelBoxOf(mosaic, range);
    if (k === undefined || !mosaic || !box) return false;
    // Where reads failed, unsurveyed water is not shown either.
    return isWhole(k, mosaic) || (!strict && allKnown(mosaic, box, !hasFailed));
  };
  const lacks = (px0: number, py0: number): boolean => {
    for (let py = py0; py < Math.min(geo.height, py0 + block); py += 1) {
      for (let px = px0; px < Math.min(geo.width, px0 + block); px += 1) {
        if (fieldAt(scratch, ...samplePos(geo, px, py)) === UNKNOWN) return true;
      }
    }
    return false;
  };

  if (complete.length > 0 && isClear(sampleBox(geo, 0, geo.width - 1, 0, geo.height - 1), true)) return mask;
  for (let top = 0; top < mask.rows; top += GROUP) {
    for (let left = 0; left < mask.cols; left += GROUP) {
      if (isClear(rangeOf(frame, left * block, top * block, GROUP * block), false)) continue;
      for (let row = top; row < Math.min(mask.rows, top + GROUP); row += 1) {
        for (let col = left; col < Math.min(mask.cols, left + GROUP); col += 1) {
          const [px, py] = [col * block, row * block];
          if (!isClear(rangeOf(frame, px, py, block), false) && lacks(px, py)) mask.bits[row * mask.cols + col] = 1;
        }
      }
    }
  }
  return mask;
}
