// The fields that the relay's messages are made of.
import { joinedBytes } from "../../../bytes.ts";

/** Reads one field after the other. What is missing reads as 0 or nothing, and `broken` tells so. */
export class RelayFields {
  broken = false;
  private readonly bytes: Uint8Array;
  private at = 0;

  constructor(bytes: Uint8Array) {
    this.bytes = bytes;
  }

  byte(): number {
    const value = this.bytes[this.at];
    this.at += 1;
    if (value === undefined) this.broken = true;
    return value ?? 0;
  }

  varint(): number {
    const read = readVarint(this.bytes, this.at);
    if (!read) this.broken = true;
    this.at = read?.end ?? this.bytes.length;
    return read?.value ?? 0;
  }

  sized(): Uint8Array {
    const length = this.varint();
    if (length > this.bytes.length - this.at) this.broken = true;
    return this.upTo(length);
  }

  rest(): Uint8Array {
    return this.upTo(this.bytes.length);
  }

  /** Fewer where the message ends. */
  upTo(count: number): Uint8Array {
    const taken = this.bytes.slice(this.at, this.at + count);
    this.at += taken.length;
    return taken;
  }
}

const VARINT_MAX_BYTES = 8;

/** Seven bits a byte, the lowest first. Exact up to 2^53, which bit operators are not. */
export function varint(value: number): Uint8Array {
  const bytes: number[] = [];
  let rest = value;
  for (; rest >= 128; rest = Math.floor(rest / 128)) bytes.push((rest % 128) + 128);
  bytes.push(rest);
  return Uint8Array.from(bytes);
}

/** `end`: where the next field begins. */
export function readVarint(bytes: Uint8Array, offset: number): { readonly value: number; readonly end: number } | null {
  let value = 0;
  for (let i = 0; i < VARINT_MAX_BYTES; i += 1) {
    const byte = bytes[offset + i];
    if (byte === undefined) return null;
    value += (byte % 128) * 128 ** i;
    if (byte < 128) return { value, end: offset + i + 1 };
  }
  return null;
}

export const ascii = (text: string): Uint8Array => Uint8Array.from(text, (letter) => letter.charCodeAt(0) & 255);

export const sized = (field: Uint8Array): Uint8Array => joinedBytes([varint(field.length), field]);

export const message = (op: number, ...fields: readonly ArrayLike<number>[]): Uint8Array =>
  joinedBytes([[op], ...fields]);
