// Cuts a plate out of traced blocks.
import { PLATE_PX, PLATE_ZOOM, type Plate } from "./plate.ts";
import type { Place } from "./plateGrid.ts";
import { STROKE_NUMBERS } from "./strokeCuts.ts";
import type { BlockResult } from "./traceBlock.ts";

/** Pixels of a world's width. */
const WORLD_PX = PLATE_PX * 2 ** PLATE_ZOOM;

/** The strokes of blocks that begin in a plate. */
export function cutPlate({ x: tx, y: ty }: Place, blocks: readonly Pick<BlockResult, "bx" | "by" | "seg">[]): Plate {
  // Strokes are kept flat here, `STROKE_NUMBERS` to each, because their count is known only once
  // all blocks have been read.
  const found: number[] = [];
  for (const { bx, by, seg } of blocks) {
    // Around the world where that is the shorter way.
    let left = 2 * PLATE_PX * bx - PLATE_PX * tx;
    // A plate in column 0 and the world's last block start almost `WORLD_PX` apart; taking one
    // world off leaves `left` at -2 * `PLATE_PX`, just west of the plate.
    left -= Math.round(left / WORLD_PX) * WORLD_PX;
    const top = 2 * PLATE_PX * by - PLATE_PX * ty;
    for (let i = 0; i < seg.length; i += STROKE_NUMBERS) {
      const x = (seg[i] as number) + left;
      const y = (seg[i + 1] as number) + top;
      // Half-open bounds give a stroke that begins on a shared edge to one plate only. Its end is
      // not tested and may lie outside; a NaN start is dropped.
      if (!(x >= 0 && y >= 0 && x < PLATE_PX && y < PLATE_PX)) continue;
      found.push(
        x,
        y,
        (seg[i + 2] as number) + left,
        (seg[i + 3] as number) + top,
        seg[i + 4] as number,
        seg[i + 5] as number,
      );
    }
  }
  const n = found.length / STROKE_NUMBERS;
  // Two points a stroke: for `n` = 3, `off` is 0, 2, 4, 6 and `pts` holds 12 numbers.
  const plate = {
    tx,
    ty,
    n,
    off: Int32Array.from({ length: n + 1 }, (_, i) => 2 * i),
    pts: new Float32Array(4 * n),
    width: new Float32Array(n),
    ink: new Float32Array(n),
  };
  for (let i = 0; i < n; i += 1) {
    const at = STROKE_NUMBERS * i;
    for (let k = 0; k < 4; k += 1) plate.pts[4 * i + k] = found[at + k] as number;
    plate.width[i] = found[at + 4] as number;
    plate.ink[i] = found[at + 5] as number;
  }
  return plate;
}
