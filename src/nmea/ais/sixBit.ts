// AIS messages are bits, written six to a character: the characters, the fields of bits, and the text in them.
import { cleanAisText } from "../aisRecord.ts";

/** The six-bit character table: the character of each value. */
export const AIS_TEXT = "@ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_ !\"#$%&'()*+,-./0123456789:;<=>?";

/** The longest message there is fills 178 characters. */
const PAYLOAD_MAX = 1024;

/** A message's bits, still six to a value. */
export interface MessageBits {
  readonly symbols: Uint8Array;
  /** The bits that count: the last value may be filled up. */
  readonly length: number;
}

/** The six-bit value of each character, or nothing when one of them is no payload character. */
export function aisPayloadSymbols(payload: string): Uint8Array | undefined {
  if (payload.length > PAYLOAD_MAX) return undefined;
  const symbols = new Uint8Array(payload.length);
  for (let i = 0; i < payload.length; i++) {
    const code = payload.charCodeAt(i);
    if (code >= 48 && code <= 87) symbols[i] = code - 48;
    else if (code >= 96 && code <= 119) symbols[i] = code - 56;
    else return undefined;
  }
  return symbols;
}

/** The payload text of six-bit values. */
export function aisPayloadOf(symbols: ArrayLike<number>): string {
  const codes = Array.from(symbols, (value) => (value < 40 ? value + 48 : value + 56));
  return String.fromCharCode(...codes);
}

/** A payload's bits without the fill bits at its end, or nothing when it is not valid. */
export function sixBitBits(payload: string, fill: number): MessageBits | undefined {
  const symbols = aisPayloadSymbols(payload);
  return symbols && { symbols, length: symbols.length * 6 - fill };
}

/** An unsigned field of at most 31 bits, most significant first; 0 when the message does not hold all of it. */
export function ubits({ symbols, length }: MessageBits, start: number, width: number): number {
  if (start + width > length) return 0;
  let index = Math.floor(start / 6);
  let left = 6 - (start - index * 6);
  let value = 0;
  for (let missing = width; missing > 0; left = 6) {
    const taken = Math.min(left, missing);
    const part = ((symbols[index++] as number) >> (left - taken)) & ((1 << taken) - 1);
    value = (value << taken) | part;
    missing -= taken;
  }
  return value;
}

/** A two's complement field of at most 31 bits. */
export function sbits(bits: MessageBits, start: number, width: number): number {
  const unused = 32 - width;
  return (ubits(bits, start, width) << unused) >> unused;
}

/** A text field without its filler; characters past the end of the message are left out. */
export function textBits(bits: MessageBits, start: number, characters: number): string | undefined {
  let text = "";
  const end = Math.min(start + characters * 6, bits.length);
  for (let at = start; at + 6 <= end; at += 6) text += AIS_TEXT.charAt(ubits(bits, at, 6));
  return cleanAisText(text);
}

/** The whole number of a text of digits only. */
export function intField(text: string | undefined): number | undefined {
  return text !== undefined && /^\d+$/.test(text) ? Number(text) : undefined;
}
