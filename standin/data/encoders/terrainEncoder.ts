// Writes terrain rasters, with the models and predictors of their decoder.

import { joinedBytes } from "../../../src/bytes.ts";
import { Freq } from "../../../src/data/blocks/rangeDecoder.ts";
import {
  FLAG_PLANAR,
  MASK_ALL,
  MASK_MIXED,
  MASK_NONE,
  magnitudeContext,
  maskContext,
  medPredictor,
  planarPredictor,
  T_NACT,
  T_NB,
  T_NMASK,
} from "../../../src/data/blocks/terrainPayload.ts";
import { RangeEncoder } from "./rangeEncoder.ts";
import { varint } from "./varint.ts";

/** The code of a cell without a value. */
export const NO_VALUE = -1;

/** One row of cells and one cell beyond each side, which stands for what lies off the grid. */
const rowOf = (w: number) => ({
  values: new Int32Array(w + 2),
  magnitudes: new Uint32Array(w + 2),
  valid: new Uint8Array(w + 2).fill(1),
});

/** `codes` row by row from the north, each from 0 to 2^24 - 1 or `NO_VALUE`. The planar predictor suits smooth ground. */
export function encodeTerrain(w: number, h: number, codes: ArrayLike<number>, planar = false): Uint8Array {
  const [some, none] = maskOf(codes);
  const mask = none ? (some ? MASK_MIXED : MASK_NONE) : MASK_ALL;
  const head = [mask | (planar ? FLAG_PLANAR : 0), ...varint(w), ...varint(h)];
  if (mask === MASK_NONE) return Uint8Array.from(head);

  const encoder = new RangeEncoder();
  const sizes = new Freq(T_NB, T_NACT);
  const masks = new Freq(2, T_NMASK);
  let above = rowOf(w);
  let row = rowOf(w);
  for (let y = 0; y < h; y += 1) {
    const { values, magnitudes, valid } = row;
    for (let i = 1; i <= w; i += 1) {
      const a = values[i - 1] as number;
      const b = above.values[i] as number;
      const c = above.values[i - 1] as number;
      const foretold = planar ? planarPredictor(a, b, c) : medPredictor(a, b, c);
      const code = codes[y * w + i - 1] as number;
      const held = code === NO_VALUE ? 0 : 1;
      if (mask === MASK_MIXED) {
        const about = maskContext(
          valid[i - 1] as number,
          above.valid[i] as number,
          above.valid[i - 1] as number,
          above.valid[i + 1] as number,
        );
        encoder.sym(masks, about, held);
        valid[i] = held;
      }
      values[i] = held ? code : foretold;
      const difference = (values[i] as number) - foretold;
      const u = difference < 0 ? -2 * difference - 1 : 2 * difference;
      magnitudes[i] = u;
      if (!held) continue;
      const size = 32 - Math.clz32(u);
      const about = magnitudeContext(
        magnitudes[i - 1] as number,
        above.magnitudes[i] as number,
        above.magnitudes[i - 1] as number,
        above.magnitudes[i + 1] as number,
      );
      encoder.sym(sizes, about, size);
      if (size > 1) encoder.bits(u - 2 ** (size - 1), size - 1);
    }
    [above, row] = [row, above];
  }
  return joinedBytes([head, encoder.finish()]);
}

/** Whether some cells hold a value, and whether some hold none. */
function maskOf(codes: ArrayLike<number>): [some: boolean, none: boolean] {
  let held = 0;
  for (let i = 0; i < codes.length; i += 1) if (codes[i] !== NO_VALUE) held += 1;
  return [held > 0, held < codes.length];
}
