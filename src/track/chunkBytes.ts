// The bytes that track chunks are made of: numbers of variable length, texts, and columns of one field after the other.

import { fromUtf8, utf8 } from "../bytes.ts";
import { type ByteCursor, readVarint } from "../data/blocks/varint.ts";

/** Degrees are kept to about a centimetre. */
export const COORDINATE_SCALE = 1e7;
const MAX_VARINT_BYTES = 7;

/** How one field is written: in steps of 1 / scale, and for an angle the short way round the circle. */
export interface ColumnForm {
  readonly scale: number;
  readonly isAngle?: boolean;
}

type Optional = number | null | undefined;

export class ChunkWriter {
  private bytes = new Uint8Array(1024);
  private length = 0;

  finish(): Uint8Array<ArrayBuffer> {
    return this.bytes.slice(0, this.length);
  }

  private byte(value: number): void {
    if (this.length === this.bytes.length) {
      const grown = new Uint8Array(2 * this.length);
      grown.set(this.bytes);
      this.bytes = grown;
    }
    this.bytes[this.length] = value;
    this.length += 1;
  }

  /** Times and degrees pass 32 bits: no bit operators here. */
  unsigned(value: number): void {
    while (value >= 128) {
      this.byte(128 + (value % 128));
      value = Math.floor(value / 128);
    }
    this.byte(value);
  }

  signed(value: number): void {
    this.unsigned(value < 0 ? -2 * value - 1 : 2 * value);
  }

  ascii(text: string): void {
    for (let i = 0; i < text.length; i += 1) this.byte(text.charCodeAt(i));
  }

  text(text: string): void {
    const bytes = utf8(text);
    this.unsigned(bytes.length);
    for (const byte of bytes) this.byte(byte);
  }

  /** Whole numbers, each as its step from the one before. */
  steps(values: readonly number[]): void {
    let last = 0;
    for (const value of values) {
      const whole = Math.round(value);
      this.signed(whole - last);
      last = whole;
    }
  }

  times(start: number, times: readonly number[]): void {
    this.steps(times.map((t) => t - start));
  }

  degrees(values: readonly number[]): void {
    this.steps(values.map((value) => value * COORDINATE_SCALE));
  }

  /** Runs of absent and of present values. A column without any value is one byte. */
  sparse(values: readonly Optional[], { scale, isAngle = false }: ColumnForm): void {
    const isThere = (i: number) => Number.isFinite(values[i]);
    if (!values.some((_, i) => isThere(i))) {
      this.unsigned(0);
      return;
    }
    this.unsigned(1);
    const circle = isAngle ? 360 * scale : 0;
    let last = 0;
    for (let at = 0; at < values.length; ) {
      const present = isThere(at);
      let end = at + 1;
      while (end < values.length && isThere(end) === present) end += 1;
      this.unsigned(present ? 1 : 0);
      this.unsigned(end - at);
      for (; at < end; at += 1) {
        if (!present) continue;
        const value = fold(Math.round((values[at] ?? 0) * scale), circle);
        this.signed(shortWay(value - last, circle));
        last = value;
      }
    }
  }

  /** Words of a fixed list as their place in it; any other word is spelled out. */
  words(values: readonly (string | undefined)[], table: readonly string[]): void {
    for (const value of values) this.word(value, table);
  }

  word(value: string | undefined, table: readonly string[]): void {
    const place = value === undefined || value === "" ? 0 : table.indexOf(value) + 1;
    if (place > 0 || !value) {
      this.unsigned(place);
      return;
    }
    this.unsigned(table.length + 1);
    this.text(value);
  }
}

function fold(value: number, circle: number): number {
  return circle === 0 ? value : ((value % circle) + circle) % circle;
}

function shortWay(step: number, circle: number): number {
  if (circle === 0) return step;
  const forward = fold(step, circle);
  return forward > circle / 2 ? forward - circle : forward;
}

export class ChunkReader {
  private readonly cursor: ByteCursor;

  constructor(bytes: Uint8Array) {
    this.cursor = { bytes, end: bytes.length, at: 0 };
  }

  get isAtEnd(): boolean {
    return this.cursor.at === this.cursor.end;
  }

  unsigned(): number {
    const { at } = this.cursor;
    const value = readVarint(this.cursor);
    if (value < 0 || this.cursor.at - at > MAX_VARINT_BYTES) throw new Error("varint cut short or too large");
    return value;
  }

  signed(): number {
    const value = this.unsigned();
    return value % 2 === 0 ? value / 2 : -(value + 1) / 2;
  }

  /** How many of something follow. Each takes a byte at least, so no chunk can ask for more memory than it has bytes. */
  count(): number {
    const count = this.unsigned();
    if (count > this.cursor.end - this.cursor.at) throw new Error("unexpected end of chunk");
    return count;
  }

  ascii(length: number): string {
    return fromUtf8(this.take(length));
  }

  text(): string {
    return fromUtf8(this.take(this.unsigned()));
  }

  private take(length: number): Uint8Array {
    const { bytes, at, end } = this.cursor;
    if (at + length > end) throw new Error("unexpected end of chunk");
    this.cursor.at = at + length;
    return bytes.subarray(at, at + length);
  }

  steps(count: number): number[] {
    let last = 0;
    return Array.from({ length: count }, () => {
      last += this.signed();
      return last;
    });
  }

  times(start: number, count: number): number[] {
    return this.steps(count).map((t) => start + t);
  }

  degrees(count: number): number[] {
    return this.steps(count).map((value) => value / COORDINATE_SCALE);
  }

  sparse(count: number, { scale, isAngle = false }: ColumnForm): (number | undefined)[] {
    const values = new Array<number | undefined>(count).fill(undefined);
    if (this.unsigned() === 0) return values;
    const circle = isAngle ? 360 * scale : 0;
    let last = 0;
    for (let at = 0; at < count; ) {
      const present = this.unsigned() === 1;
      const length = this.unsigned();
      if (length === 0 || at + length > count) throw new Error("bad sparse run");
      for (const end = at + length; at < end; at += 1) {
        if (!present) continue;
        last = fold(last + this.signed(), circle);
        values[at] = last / scale;
      }
    }
    return values;
  }

  words(count: number, table: readonly string[]): (string | undefined)[] {
    return Array.from({ length: count }, () => this.word(table));
  }

  word(table: readonly string[]): string | undefined {
    const place = this.unsigned();
    return place === table.length + 1 ? this.text() : table[place - 1];
  }
}
