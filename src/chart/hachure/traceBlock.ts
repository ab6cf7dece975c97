// All hachures of one block.
import { FIELD_ORIGIN } from "./plateGrid.ts";
import { slopeField } from "./slopeField.ts";
import { cutStrokes } from "./strokeCuts.ts";
import { type StrokeLines, strokeLines } from "./strokeLines.ts";

export interface BlockToTrace {
  /** A tile of zoom 12. */
  readonly bx: number;
  readonly by: number;
  /** Metres in the block's fine and in its sea square, row by row; NaN where unknown. */
  readonly win: Float32Array<ArrayBuffer>;
  readonly sea: Float32Array<ArrayBuffer>;
  /** Points of the lines of neighbours that were traced before, from this block's corner. */
  readonly prior: Float32Array<ArrayBuffer>;
}

export interface BlockResult {
  readonly bx: number;
  readonly by: number;
  /** Points of every line, from the block's corner: what neighbours keep clear of. */
  readonly line: Float32Array<ArrayBuffer>;
  /** Six numbers a stroke: both ends, from the block's corner, width and ink. */
  readonly seg: Float32Array<ArrayBuffer>;
  readonly ms: number;
}

/** Every second point of each line, and its last. */
function pointsToKeepClearOf({ count, offsets, points }: StrokeLines): Float32Array<ArrayBuffer> {
  let total = 0;
  for (let line = 0; line < count; line += 1) {
    total += Math.floor(((offsets[line + 1] as number) - (offsets[line] as number)) / 2) + 1;
  }
  const kept = new Float32Array(2 * total);
  let at = 0;
  for (let line = 0; line < count; line += 1) {
    const to = offsets[line + 1] as number;
    for (let i = offsets[line] as number; i < to + 1; i += 2) {
      const point = Math.min(i, to - 1);
      kept[at++] = (points[2 * point] as number) - FIELD_ORIGIN;
      kept[at++] = (points[2 * point + 1] as number) - FIELD_ORIGIN;
    }
  }
  return kept;
}

export function traceBlock({ bx, by, win, sea, prior }: BlockToTrace, now: () => number = () => 0): BlockResult {
  const startedAt = now();
  const block = { x: bx, y: by };
  const field = slopeField(block, win, sea);
  if (!field) return { bx, by, line: new Float32Array(), seg: new Float32Array(), ms: now() - startedAt };
  const lines = strokeLines(block, field, prior);
  const seg = cutStrokes(lines, field);
  return { bx, by, line: pointsToKeepClearOf(lines), seg, ms: now() - startedAt };
}
