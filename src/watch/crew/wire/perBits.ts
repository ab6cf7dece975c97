// Bits written and read one after the other, across the borders of octets.
import { type WireBits, WireRange } from "./wireType.ts";

/** Bit operators take 32 bits; wider numbers, of up to 53, go in two pieces. */
export const POW32 = 2 ** 32;

const FIRST_OCTETS = 64;

/** How many bits tell that many values apart. */
export function widthOf(count: number): number {
  const last = count - 1;
  if (last <= 0) return 0;
  return last < POW32 ? 32 - Math.clz32(last) : 64 - Math.clz32(Math.floor(last / POW32));
}

export class BitWriter {
  /** How many are written. */
  bits = 0;
  /** All zero behind the last bit written. */
  private octets = new Uint8Array(FIRST_OCTETS);

  /** The low `count` bits of a whole number from 0 on, the highest first. */
  put(value: number, count: number): void {
    this.makeRoom(count);
    if (count > 32) {
      this.putLow(Math.floor(value / POW32), count - 32);
      this.putLow(value % POW32, 32);
    } else {
      this.putLow(value, count);
    }
  }

  /** The first `count` bits of the octets. */
  putBits(octets: Uint8Array, count: number): void {
    this.makeRoom(count);
    const whole = count >> 3;
    const shift = this.bits & 7;
    let at = this.bits >> 3;
    if (shift === 0) {
      this.octets.set(octets.subarray(0, whole), at);
    } else {
      for (let i = 0; i < whole; i += 1) {
        const octet = octets[i] as number;
        this.octets[at] = (this.octets[at] as number) | (octet >> shift);
        at += 1;
        this.octets[at] = octet << (8 - shift);
      }
    }
    this.bits += whole * 8;
    const rest = count & 7;
    if (rest > 0) this.putLow((octets[whole] as number) >> (8 - rest), rest);
  }

  /** What was written; the last octet is filled up with zeros. */
  finish(): WireBits {
    return { bytes: this.octets.slice(0, Math.ceil(this.bits / 8)), bits: this.bits };
  }

  private putLow(value: number, count: number): void {
    let left = count;
    while (left > 0) {
      const free = 8 - (this.bits & 7);
      const taken = Math.min(free, left);
      left -= taken;
      const piece = (value >>> left) & ((1 << taken) - 1);
      const at = this.bits >> 3;
      this.octets[at] = (this.octets[at] as number) | (piece << (free - taken));
      this.bits += taken;
    }
  }

  private makeRoom(count: number): void {
    const needed = Math.ceil((this.bits + count) / 8);
    if (needed <= this.octets.length) return;
    const grown = new Uint8Array(Math.max(this.octets.length * 2, needed));
    grown.set(this.octets);
    this.octets = grown;
  }
}

/** Throws `WireRange` rather than read beyond the last octet. */
export class BitReader {
  private at = 0;
  private readonly source: Uint8Array;

  constructor(source: Uint8Array) {
    this.source = source;
  }

  /** The next `count` bits as a whole number; at most 53. */
  get(count: number): number {
    this.checkLeft(count);
    return count > 32 ? this.getLow(count - 32) * POW32 + this.getLow(32) : this.getLow(count);
  }

  /** The next octets, in an array of their own. */
  octets(count: number): Uint8Array<ArrayBuffer> {
    this.checkLeft(count * 8);
    const read = new Uint8Array(count);
    const shift = this.at & 7;
    let from = this.at >> 3;
    if (shift === 0) {
      read.set(this.source.subarray(from, from + count));
    } else {
      for (let i = 0; i < count; i += 1) {
        read[i] = ((this.source[from] as number) << shift) | ((this.source[from + 1] as number) >> (8 - shift));
        from += 1;
      }
    }
    this.at += count * 8;
    return read;
  }

  private getLow(count: number): number {
    let value = 0;
    let left = count;
    while (left > 0) {
      const unread = 8 - (this.at & 7);
      const taken = Math.min(unread, left);
      const octet = this.source[this.at >> 3] as number;
      value = (value << taken) | ((octet >> (unread - taken)) & ((1 << taken) - 1));
      this.at += taken;
      left -= taken;
    }
    return value >>> 0;
  }

  private checkLeft(bits: number): void {
    if (this.at + bits > this.source.length * 8) throw new WireRange("past the end");
  }
}
