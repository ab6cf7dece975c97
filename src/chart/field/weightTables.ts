// Fixed weights: depths between texels, and the ramp of depths beside a shore line. The weights of a row sum to 256.
import { S_ONE } from "./sharedNumbers.ts";

/** Catmull-Rom: four weights for each 256th of the way between the middle two texels. */
export const CR_W = table(256, 4, (f) => {
  const c0 = -((f * (f - 256) ** 2 + 65536) >> 17);
  const c3 = -((f * f * (256 - f) + 65536) >> 17);
  const c1 = (3 * f ** 3 - 1280 * f * f + 33554432 + 65536) >> 17;
  return [c0, c1, 256 - c0 - c1 - c3, c3];
});

/** Quadratic B-spline: three weights for each offset from -128 to 127 from the middle texel. */
export const QB_W = table(256, 3, (row) => {
  const q = row - 128;
  const w0 = ((128 - q) ** 2 + 256) >> 9;
  const w2 = ((128 + q) ** 2 + 256) >> 9;
  return [w0, 256 - w0 - w2, w2];
});

/** Cubic B-spline: four weights for each 256th between the middle two texels. */
export const BS_W = table(256, 4, (f) => {
  const sixth = (sum: number) => Math.floor((sum + 196608) / 393216);
  const b0 = sixth((256 - f) ** 3);
  const b3 = sixth(f ** 3);
  const b1 = sixth(3 * f ** 3 - 1536 * f * f + 67108864);
  return [b0, b1, 256 - b0 - b1 - b3, b3];
});

/** By the smoothed shore sign: the deepest that water may be, and the lowest that land may stand, as a depth. */
export const RAMP_W = Int32Array.from({ length: S_ONE + 1 }, (_, s) =>
  s === S_ONE ? 2147483647 : Math.floor((512 * s) / (S_ONE - s)),
);
export const RAMP_L = Int32Array.from({ length: S_ONE + 1 }, (_, s) =>
  s === S_ONE ? -2147483647 : -Math.floor((32 * s * (16 + s)) / (S_ONE - s)),
);

function table(rows: number, width: number, row: (index: number) => readonly number[]): Int32Array<ArrayBuffer> {
  const weights = new Int32Array(rows * width);
  for (let i = 0; i < rows; i += 1) weights.set(row(i), i * width);
  return weights;
}
