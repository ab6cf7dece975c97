// Unsigned whole numbers of seven bits a byte, the lowest first. Exact up to 2^53.
import { BlockCorrupt } from "./blockErrors.ts";

export interface ByteCursor {
  readonly bytes: Uint8Array;
  /** Nothing is read from here on. */
  readonly end: number;
  at: number;
}

const MAX_BYTES = 8;

/** -1 for a number that runs past the end or past eight bytes; the cursor then stays. */
export function readVarint(cursor: ByteCursor): number {
  const { bytes, end, at } = cursor;
  const last = Math.min(end, at + MAX_BYTES);
  let value = 0;
  let scale = 1;
  for (let i = at; i < last; i += 1) {
    const byte = bytes[i] as number;
    if (byte < 128) {
      cursor.at = i + 1;
      return value + byte * scale;
    }
    value += (byte - 128) * scale;
    scale *= 128;
  }
  return -1;
}

/** A number of a chart block, which is refused when it has none here. */
export function readSize(cursor: ByteCursor): number {
  const value = readVarint(cursor);
  if (value < 0) throw new BlockCorrupt("varint cut short or too long");
  return value;
}
