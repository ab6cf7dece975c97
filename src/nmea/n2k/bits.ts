// Reads the bit fields of one NMEA 2000 message.
import { cleanAisText } from "../aisRecord.ts";

/** Fields of up to this many bits are put together as plain numbers, wider ones as exact integers. */
const NARROW_BITS = 32;

/** The top values of a field mean "not available", "out of range" and "reserved": none of them is a value. */
const TOP_VALUES = 3;
/** Unsigned fields below this length use all their values. */
const SHORTEST_WITH_TOP_VALUES = 3;

/** How many values a field of each narrow length has. */
const SPAN = Array.from({ length: NARROW_BITS + 1 }, (_, bits) => 2 ** bits);

/**
 * Offsets and lengths are in bits, counted from the least significant bit of the first byte; fields are little-endian.
 * A field that is not available, or does not lie wholly inside the data, reads as nothing.
 */
export class N2kBits {
  readonly #data: Uint8Array;

  constructor(data: Uint8Array) {
    this.#data = data;
  }

  /** The exact unsigned value, whatever it means. */
  raw(offset: number, length: number): bigint | undefined {
    if (!this.#holds(offset, length)) return undefined;
    let value = 0n;
    for (let i = (offset + length - 1) >> 3; i >= offset >> 3; i -= 1) {
      value = (value << 8n) | BigInt(this.#data[i] as number);
    }
    return BigInt.asUintN(length, value >> BigInt(offset & 7));
  }

  u(offset: number, length: number): number | undefined {
    if (length > NARROW_BITS) {
      const wide = this.raw(offset, length);
      return wide === undefined || wide >= (1n << BigInt(length)) - 3n ? undefined : safeNumber(wide);
    }
    const value = this.#narrow(offset, length);
    if (value === undefined || length < SHORTEST_WITH_TOP_VALUES) return value;
    return value >= (SPAN[length] as number) - TOP_VALUES ? undefined : value;
  }

  s(offset: number, length: number): number | undefined {
    if (length > NARROW_BITS) {
      const wide = this.sBig(offset, length);
      return wide === undefined ? undefined : safeNumber(wide);
    }
    const value = this.#narrow(offset, length);
    if (value === undefined) return undefined;
    const half = SPAN[length - 1] as number;
    if (value >= half) return value - 2 * half;
    return value >= half - TOP_VALUES ? undefined : value;
  }

  /** The exact signed value: a 64-bit position loses digits as a plain number. */
  sBig(offset: number, length: number): bigint | undefined {
    const raw = this.raw(offset, length);
    if (raw === undefined) return undefined;
    const value = BigInt.asIntN(length, raw);
    return value >= 0n && value >= (1n << BigInt(length - 1)) - 3n ? undefined : value;
  }

  /** A copy of whole bytes. */
  bytes(offset: number, count: number): Uint8Array | undefined {
    const first = offset / 8;
    if (!Number.isInteger(first) || first < 0 || count < 0 || first + count > this.#data.length) return undefined;
    return this.#data.slice(first, first + count);
  }

  /** A character field without its filler. */
  text(offset: number, count: number): string | undefined {
    const bytes = this.bytes(offset, count);
    if (!bytes) return undefined;
    let text = "";
    for (const byte of bytes) if (byte !== 0 && byte !== 0xff) text += String.fromCharCode(byte);
    return cleanAisText(text);
  }

  #holds(offset: number, length: number): boolean {
    return length > 0 && offset >= 0 && offset + length <= this.#data.length * 8;
  }

  /** At most 32 bits: whole-number arithmetic, where a fifth byte holds the bits that the offset pushes out. */
  #narrow(offset: number, length: number): number | undefined {
    if (!this.#holds(offset, length)) return undefined;
    const first = offset >> 3;
    const shift = offset & 7;
    const count = (shift + length + 7) >> 3;
    let value = 0;
    for (let i = Math.min(count, 4) - 1; i >= 0; i -= 1) value = (value << 8) | (this.#data[first + i] as number);
    value >>>= shift;
    if (count === 5) value |= (this.#data[first + 4] as number) << (32 - shift);
    return (length < 32 ? value & ((1 << length) - 1) : value) >>> 0;
  }
}

function safeNumber(value: bigint): number | undefined {
  const number = Number(value);
  return Number.isSafeInteger(number) ? number : undefined;
}
