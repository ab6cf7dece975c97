// Writes the raster payloads of blocks: the decoders' own models and predictors the other way round.
import { Freq } from "../../src/data/blocks/rangeDecoder.ts";
import {
  FLAG_PLANAR,
  MASK_ALL,
  MASK_MIXED,
  magnitudeContext,
  maskContext,
  medPredictor,
  planarPredictor,
  T_NACT,
  T_NB,
  T_NMASK,
} from "../../src/data/blocks/terrainPayload.ts";

/**
 * Seven bits a byte, the lowest first, with 128 added while more follow: 300 gives 172 (44 + 128)
 * and then 2. Division in place of a shift keeps lengths above 31 bits right.
 */
export function varint(value: number): number[] {
  const bytes: number[] = [];
  for (; value >= 128; value = Math.floor(value / 128)) bytes.push((value % 128) + 128);
  return [...bytes, value];
}

/**
 * Each symbol narrows an interval that starts at #low and is #range wide. The two are kept within
 * 32 bits, and settled top bytes move out to #bytes.
 */
export class RangeEncoder {
  readonly #bytes: number[] = [];
  #low = 0n;
  #range = 2 ** 32 - 1;

  /**
   * The share of a symbol begins after the counts of all symbols below it in the row of its
   * context. The model learns only after the symbol is coded, because a decoder knows it no
   * earlier.
   */
  sym(model: Freq, context: number, symbol: number): void {
    const first = context * model.nsym;
    let below = 0;
    for (let i = 0; i < symbol; i += 1) below += model.counts[first + i] ?? 0;
    this.#put(below, model.counts[first + symbol] ?? 0, model.totals[context] ?? 0);
    model.bump(context, symbol);
  }

  /**
   * High bits go first, at most 12 at a time: 20 bits become a piece of 12 and then one of 8. Each
   * piece is coded as one of 2 ** width equally likely symbols.
   */
  bits(value: number, n: number): void {
    for (let left = n; left > 0; left -= 12) {
      const width = Math.min(left, 12);
      this.#put((value >>> (left - width)) & (2 ** width - 1), 1, 2 ** width);
    }
  }

  /** Without the zeros at the end that the decoder reads by itself. */
  finish(): number[] {
    // Four shifts push out all 32 bits of #low.
    for (let i = 0; i < 4; i += 1) this.#shift();
    return this.#bytes;
  }

  #put(below: number, count: number, total: number): void {
    // #range is at least 2 ** 24 here, so r stays above zero for totals up to that size.
    const r = Math.floor(this.#range / total);
    this.#low += BigInt(below * r);
    // A carry out of the 32 bits belongs to bytes already written. It adds one to the last of them
    // and runs on backwards for as long as a 255 turns to 0.
    if (this.#low >= 2n ** 32n) {
      this.#low -= 2n ** 32n;
      for (let i = this.#bytes.length - 1; i >= 0; i -= 1) {
        this.#bytes[i] = ((this.#bytes[i] ?? 0) + 1) & 255;
        if (this.#bytes[i] !== 0) break;
      }
    }
    this.#range = r * count;
    // Widens the interval again by whole bytes, so that the next division has enough digits.
    while (this.#range < 2 ** 24) {
      this.#shift();
      this.#range *= 256;
    }
  }

  #shift(): void {
    this.#bytes.push(Number(this.#low >> 24n));
    this.#low = (this.#low << 8n) & (2n ** 32n - 1n);
  }
}

/** Row by row; `null` is a cell without a value. */
export function madeTerrain(w: number, h: number, cells: readonly (number | null)[], planar = false): Uint8Array {
  const mask = cells.includes(null) ? MASK_MIXED : MASK_ALL;
  const encoder = new RangeEncoder();
  const magnitudes = new Freq(T_NB, T_NACT);
  const masks = new Freq(2, T_NMASK);
  const values = new Int32Array(w * h);
  const codes = new Uint32Array(w * h);
  const valid = new Uint8Array(w * h);
  for (let y = 0; y < h; y += 1) {
    for (let x = 0; x < w; x += 1) {
      const i = y * w + x;
      // Left, above, above left and above right. Places beyond the grid count as `off`: 1 for
      // validity, 0 for values and codes.
      const about = (of: ArrayLike<number>, off: number): [number, number, number, number] => [
        x > 0 ? (of[i - 1] ?? off) : off,
        y > 0 ? (of[i - w] ?? off) : off,
        x > 0 && y > 0 ? (of[i - w - 1] ?? off) : off,
        y > 0 && x < w - 1 ? (of[i - w + 1] ?? off) : off,
      ];
      const [a, b, c] = about(values, 0);
      const foretold = planar ? planarPredictor(a, b, c) : medPredictor(a, b, c);
      const cell = cells[i] ?? null;
      if (mask === MASK_MIXED) {
        valid[i] = cell === null ? 0 : 1;
        encoder.sym(masks, maskContext(...about(valid, 1)), valid[i] ?? 0);
      }
      // An empty cell takes its prediction as its value, since later cells predict from it and a
      // decoder has nothing else to put there.
      values[i] = cell ?? foretold;
      if (cell === null) continue;
      const difference = cell - foretold;
      // Signs are folded in: 0, -1, 1, -2 become 0, 1, 2, 3. For u = 5 the size is 3, and only the
      // 1 left after taking off 4 follows, in two bits.
      const u = difference < 0 ? -2 * difference - 1 : 2 * difference;
      const size = 32 - Math.clz32(u);
      encoder.sym(magnitudes, magnitudeContext(...about(codes, 0)), size);
      if (size > 1) encoder.bits(u - 2 ** (size - 1), size - 1);
      codes[i] = u;
    }
  }
  return Uint8Array.from([mask | (planar ? FLAG_PLANAR : 0), ...varint(w), ...varint(h), ...encoder.finish()]);
}

/** Red lowest, alpha highest. `cells` are indices of the palette. */
export function madePalette(w: number, h: number, cells: readonly number[], palette: readonly number[]): Uint8Array {
  const encoder = new RangeEncoder();
  const flags = new Freq(3, 6);
  const indices = palette.length <= 256 ? new Freq(palette.length, 1) : undefined;
  let flag = 0;
  for (const [i, cell] of cells.entries()) {
    // In the first row the cell before stands in for the one above, and 0 for the very first. At
    // the start of a row, left is the same as top.
    const top = cells[i >= w ? i - w : i - 1] ?? 0;
    const left = i % w > 0 ? cells[i - 1] : top;
    const same = left === top;
    // Left is tried first, so 1 comes up only where left and top differ.
    const next = cell === left ? 0 : cell === top ? 1 : 2;
    encoder.sym(flags, (same ? 0 : 3) + flag, next);
    if (next === 2 && indices) encoder.sym(indices, 0, cell);
    else if (next === 2) encoder.bits(cell, 32 - Math.clz32(palette.length - 1));
    flag = next;
  }
  const colours = new Uint8Array(palette.length * 4);
  const view = new DataView(colours.buffer);
  for (const [i, colour] of palette.entries()) view.setUint32(4 * i, colour, true);
  // With a single colour there is nothing to choose, so no stream follows the palette.
  const stream = palette.length > 1 ? encoder.finish() : [];
  return Uint8Array.from([...varint(w), ...varint(h), ...varint(palette.length), ...colours, ...stream]);
}
