// Text of a file's UTF-8 bytes. Most files are plain ASCII, which needs no decoding.
import { fromUtf8 } from "../crew/bytes.ts";

const PIECE_BYTES = 8_192;

export function textOf(bytes: Uint8Array): string {
  let text = "";
  for (let start = 0; start < bytes.length; ) {
    let end = Math.min(bytes.length, start + PIECE_BYTES);
    // No character is cut: its further bytes begin with the bits 10.
    while (end < bytes.length && ((bytes[end] as number) & 0xc0) === 0x80) end += 1;
    const piece = bytes.subarray(start, end);
    text += isAscii(piece) ? Reflect.apply(String.fromCharCode, null, piece) : fromUtf8(piece);
    start = end;
  }
  return text;
}

function isAscii(bytes: Uint8Array): boolean {
  let seen = 0;
  for (let i = 0; i < bytes.length; i += 1) seen |= bytes[i] as number;
  return seen < 0x80;
}
