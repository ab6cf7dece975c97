// How steep the sea bed is at each cell that is wet.
import type { MapGrid } from "../../geo.ts";
import type { Steps } from "../workSteps.ts";

interface SeaBed {
  readonly grid: MapGrid;
  readonly depths: Float32Array;
  readonly known: Uint8Array;
  /** Cells that are unknown, or no deeper, take no part. */
  readonly thresholdM: number;
}

/** Radians. Cells that take no part are left as they are. */
export function* slopeSteps(bed: SeaBed, rowsPerPause: number, output: Float32Array): Steps<Float32Array> {
  for (let row = 0; row < bed.grid.height; row += 1) {
    if (row > 0 && row % rowsPerPause === 0) yield;
    slopeRow(bed, row, output);
  }
  yield;
  return output;
}

function slopeRow({ grid, depths, known, thresholdM }: SeaBed, row: number, output: Float32Array): void {
  const { width, height, cellSize: spacingM } = grid;
  const start = row * width;
  for (let col = 0, at = start; col < width; col += 1, at += 1) {
    const depth = depths[at] as number;
    if (known[at] !== 1 || !(depth > thresholdM)) continue;
    // A neighbour that takes no part is replaced by the cell itself, which halves the distance.
    let left = depth;
    let right = depth;
    let up = depth;
    let down = depth;
    let across = 0;
    let along = 0;
    if (col > 0 && known[at - 1] === 1 && (depths[at - 1] as number) > thresholdM) {
      left = depths[at - 1] as number;
      across += 1;
    }
    if (col + 1 < width && known[at + 1] === 1 && (depths[at + 1] as number) > thresholdM) {
      right = depths[at + 1] as number;
      across += 1;
    }
    if (row > 0 && known[at - width] === 1 && (depths[at - width] as number) > thresholdM) {
      up = depths[at - width] as number;
      along += 1;
    }
    if (row + 1 < height && known[at + width] === 1 && (depths[at + width] as number) > thresholdM) {
      down = depths[at + width] as number;
      along += 1;
    }
    const east = across === 0 ? 0 : (right - left) / (across * spacingM);
    const south = along === 0 ? 0 : (down - up) / (along * spacingM);
    output[at] = Math.atan(Math.sqrt(east * east + south * south));
  }
}
