// How steep the sea bed is at each cell that is wet.
import type { Steps } from "../steps.ts";

/** Radians. Cells that are unknown, or no deeper than the threshold, take no part and are left as they are. */
export function* slopeSteps(
  depths: Float32Array,
  known: Uint8Array,
  thresholdM: number,
  width: number,
  height: number,
  spacingM: number,
  rowsPerPause: number,
  output: Float32Array,
): Steps<Float32Array> {
  for (let row = 0; row < height; row += 1) {
    if (row > 0 && row % rowsPerPause === 0) yield;
    slopeRow(depths, known, thresholdM, width, height, spacingM, row, output);
  }
  yield;
  return output;
}

function slopeRow(
  depths: Float32Array,
  known: Uint8Array,
  thresholdM: number,
  width: number,
  height: number,
  spacingM: number,
  row: number,
  output: Float32Array,
): void {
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
