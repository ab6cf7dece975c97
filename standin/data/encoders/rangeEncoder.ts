// Writes symbols by their adaptive counts, for the range decoder to read back.
import type { Freq } from "../../../src/data/blocks/rangeDecoder.ts";

const TOP = 2 ** 24;
const WORD = 2 ** 32;
const CHUNK_BITS = 12;
const LOW = 0;
const RANGE = 1;

export class RangeEncoder {
  #bytes = new Uint8Array(65536);
  #length = 0;
  /** In an array, for as fields they would be boxed anew at every symbol. */
  readonly #state = new Float64Array([0, WORD - 1]);

  sym(model: Freq, context: number, symbol: number): void {
    const { counts, nsym } = model;
    const first = context * nsym;
    let below = 0;
    for (let i = first; i < first + symbol; i += 1) below += counts[i] as number;
    this.#put(below, counts[first + symbol] as number, model.totals[context] as number);
    // The counts change only after the symbol is written, because a decoder knows the symbol no
    // sooner and must use the same counts.
    model.bump(context, symbol);
  }

  /** The lowest bits of a number, the most significant first. */
  bits(value: number, count: number): void {
    // Twenty bits go out as twelve and then eight, each value equally likely. Small chunks keep
    // the total well below the range.
    for (let left = count; left > 0; left -= CHUNK_BITS) {
      const width = Math.min(left, CHUNK_BITS);
      this.#put((value >>> (left - width)) & ((1 << width) - 1), 1, 1 << width);
    }
  }

  finish(): Uint8Array {
    // Four shifts push out all 32 bits of the low end. The result is a view of the encoder's own
    // buffer, so nothing should be written afterwards.
    for (let i = 0; i < 4; i += 1) this.#shift();
    return this.#bytes.subarray(0, this.#length);
  }

  #put(below: number, count: number, total: number): void {
    const scale = Math.floor((this.#state[RANGE] as number) / total);
    const low = (this.#state[LOW] as number) + below * scale;
    this.#state[LOW] = low >= WORD ? low - WORD : low;
    // The carry must come before any shift, as it belongs to the last byte already written.
    if (low >= WORD) this.#carry();
    let range = scale * count;
    for (; range < TOP; range *= 256) this.#shift();
    this.#state[RANGE] = range;
  }

  #carry(): void {
    let at = this.#length - 1;
    // Bytes of 255 turn to zero and pass the one on: 18, 255, 255 becomes 19, 0, 0.
    for (; this.#bytes[at] === 255; at -= 1) this.#bytes[at] = 0;
    this.#bytes[at] = (this.#bytes[at] as number) + 1;
  }

  #shift(): void {
    if (this.#length === this.#bytes.length) {
      const longer = new Uint8Array(2 * this.#length);
      longer.set(this.#bytes);
      this.#bytes = longer;
    }
    const low = this.#state[LOW] as number;
    // The array drops the fraction, which leaves the top byte: 0x12345678 writes 0x12 and keeps
    // 0x34567800.
    this.#bytes[this.#length] = low / TOP;
    this.#length += 1;
    this.#state[LOW] = (low % TOP) * 256;
  }
}
