// The depth that one mosaic gives at a point for contour lines: smoother than the depths themselves, and never deeper.
import { BIAS, UNKNOWN } from "../depthCodes.ts";
import { askCell, codedElevation, type FieldValues, type PixelRun } from "./areaSampler.ts";
import type { MosaicEntry, PainterScratch } from "./painterScratch.ts";
import { LINE_HOLD } from "./sharedNumbers.ts";
import { lineRamp, NO_S, smoothedShoreSign } from "./shoreShape.ts";
import { bilinear, CODED, EMPTY, isPlain, SHAPED, tagged } from "./texelCells.ts";
import { QB_W } from "./weightTables.ts";

/** Writes a value of the line field for each pixel of a run. In one loop with the depths' it would take a tenth longer. */
export function sampleLine(
  scratch: PainterScratch,
  mosaic: MosaicEntry,
  run: PixelRun,
  { values, held }: FieldValues,
  from: number,
  to: number,
): void {
  const { texels, cells, w, h, x0, y0, dz } = mosaic;
  const { shift } = scratch;
  held?.fill(0, from, to);
  const stepX = run.stepX | 0;
  const stepY = run.stepY | 0;
  let x = run.x | 0;
  let y = run.y | 0;
  for (let n = from; n < to; n += 1) {
    const px = (x >> dz) - 2048;
    const py = (y >> dz) - 2048;
    x += stepX;
    y += stepY;
    const i = (px >> 12) - x0;
    const j = (py >> 12) - y0;
    const isInside = i >= 0 && j >= 0 && i + 1 < w && j + 1 < h;
    const at = j * w + i;
    const cell = isInside ? (cells[at] as number) || askCell(scratch, mosaic, i, j) : EMPTY;
    if ((cell & EMPTY) !== 0) {
      values[n] = UNKNOWN;
      scratch.isPlain = false;
      continue;
    }
    const fx = (px >> 4) & 255;
    const fy = (py >> 4) & 255;
    if ((cell & CODED) !== 0) {
      const lowest = Math.min(
        texels[at] as number,
        texels[at + 1] as number,
        texels[at + w] as number,
        texels[at + w + 1] as number,
      );
      values[n] = tagged(shift - codedElevation(scratch, texels, at, w, fx, fy), lowest);
      continue;
    }
    const smooth = mosaic.hold <= LINE_HOLD ? smoothed(mosaic, i, j, fx, fy) : UNKNOWN;
    const depth = shift - (smooth === UNKNOWN ? bilinear(texels, at, w, fx, fy) : smooth);
    const s = (cell & SHAPED) !== 0 ? smoothedShoreSign(mosaic, i, j, fx, fy) : NO_S;
    values[n] = s === NO_S ? depth : lineRamp(depth, s);
  }
}

/**
 * A quadratic B-spline over the nine texels about the nearest one, rounded up and a centimetre more: a line drawn from
 * it never leaves a shoal on its deep side. `UNKNOWN` where one of them is no plain elevation.
 */
function smoothed({ texels, w, h }: MosaicEntry, i: number, j: number, fx: number, fy: number): number {
  const east = fx < 128 ? 0 : 1;
  const south = fy < 128 ? 0 : 1;
  const col = i + east;
  const row = j + south;
  if (col < 1 || row < 1 || col + 1 >= w || row + 1 >= h) return UNKNOWN;
  const wx = 3 * (fx - 256 * east + 128);
  const wy = 3 * (fy - 256 * south + 128);
  const x0 = QB_W[wx] as number;
  const x1 = QB_W[wx + 1] as number;
  const x2 = QB_W[wx + 2] as number;
  let sum = 255;
  let at = (row - 1) * w + col;
  for (let r = 0; r < 3; r += 1) {
    const left = texels[at - 1] as number;
    const here = texels[at] as number;
    const right = texels[at + 1] as number;
    if (!(isPlain(left) && isPlain(here) && isPlain(right))) return UNKNOWN;
    const across = (x0 * (left + BIAS) + x1 * (here + BIAS) + x2 * (right + BIAS) + 255) >> 8;
    sum += (QB_W[wy + r] as number) * across;
    at += w;
  }
  return (sum >> 8) - BIAS + 1;
}
