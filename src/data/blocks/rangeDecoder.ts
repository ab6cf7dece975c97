// Adaptive symbol counts, and the range decoder that reads symbols by them. All arithmetic is unsigned, of 32 bits.

const INCREMENT = 24;
const LIMIT = 65536;
const TOP = 2 ** 24;
const CHUNK_BITS = 12;
const RANGE = 0;
const CODE = 1;
/** An encoder's last bytes may be left out: so many may be read past the end. */
export const FLUSH_BYTES = 4;

/** How often each symbol came, in each context. */
export class Freq {
  readonly nsym: number;
  /** Context by context. */
  readonly counts: Uint32Array;
  readonly totals: Uint32Array;

  constructor(nsym: number, nctx: number) {
    this.nsym = nsym;
    this.counts = new Uint32Array(nsym * nctx).fill(1);
    this.totals = new Uint32Array(nctx).fill(nsym);
  }

  bump(context: number, symbol: number): void {
    const { counts, totals, nsym } = this;
    const first = context * nsym;
    counts[first + symbol] = (counts[first + symbol] as number) + INCREMENT;
    const total = (totals[context] as number) + INCREMENT;
    totals[context] = total > LIMIT ? this.#halve(first) : total;
  }

  #halve(first: number): number {
    let total = 0;
    for (let i = first; i < first + this.nsym; i += 1) {
      const count = ((this.counts[i] as number) + 1) >> 1;
      this.counts[i] = count;
      total += count;
    }
    return total;
  }
}

export class RangeDecoder {
  readonly #bytes: Uint8Array;
  readonly #end: number;
  #at: number;
  /** The range and the code. In an array, for as fields they would be boxed anew at every symbol. */
  readonly #state = new Uint32Array([2 ** 32 - 1, 0]);

  constructor(bytes: Uint8Array, start: number, end: number) {
    this.#bytes = bytes;
    this.#end = end;
    this.#at = start;
    for (let i = 0; i < 4; i += 1) this.#state[CODE] = ((this.#state[CODE] as number) << 8) | this.#byte();
  }

  /** How many bytes were read past the end. */
  get overrun(): number {
    return Math.max(0, this.#at - this.#end);
  }

  sym(model: Freq, context: number): number {
    const { counts, nsym } = model;
    const total = model.totals[context] as number;
    const scale = this.#scale(total);
    const value = this.#value(scale, total);
    const first = context * nsym;
    let at = first;
    let below = 0;
    let count = counts[first] as number;
    while (below + count <= value) {
      below += count;
      at += 1;
      count = counts[at] as number;
    }
    this.#consume(scale, below, count);
    model.bump(context, at - first);
    return at - first;
  }

  /** Raw bits, the most significant first. */
  bits(n: number): number {
    let value = 0;
    for (let left = n; left > 0; left -= CHUNK_BITS) {
      const width = Math.min(left, CHUNK_BITS);
      const scale = this.#scale(1 << width);
      const chunk = this.#value(scale, 1 << width);
      this.#consume(scale, chunk, 1);
      value = (value << width) | chunk;
    }
    return value >>> 0;
  }

  #scale(total: number): number {
    return ((this.#state[RANGE] as number) / total) >>> 0;
  }

  #value(scale: number, total: number): number {
    const value = ((this.#state[CODE] as number) / scale) >>> 0;
    return value < total ? value : total - 1;
  }

  #consume(scale: number, below: number, count: number): void {
    let code = (this.#state[CODE] as number) - below * scale;
    let range = scale * count;
    while (range < TOP) {
      range *= 256;
      code = ((code << 8) | this.#byte()) >>> 0;
    }
    this.#state[RANGE] = range;
    this.#state[CODE] = code;
  }

  #byte(): number {
    const at = this.#at;
    this.#at = at + 1;
    return at < this.#end ? (this.#bytes[at] as number) : 0;
  }
}
