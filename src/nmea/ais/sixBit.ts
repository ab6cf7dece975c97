// AIS messages are bits, written six to a character: the characters, the fields of bits, and the text in them.
import { cleanAisText } from "../aisRecord.ts";

/** The six-bit character table: the character of each value. */
export const AIS_TEXT = "@ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_ !\"#$%&'()*+,-./0123456789:;<=>?";

/** The longest message there is fills 178 characters. */
const PAYLOAD_MAX = 1024;

const PAYLOAD = /^[0-W`-w]*$/;

/** A message's bits, left in the payload text: most messages need only a few of them. */
export interface MessageBits {
  readonly payload: string;
  /** The bits that count: the last character may be filled up. */
  readonly length: number;
}

function symbolAt(payload: string, index: number): number {
  const code = payload.charCodeAt(index);
  return code < 88 ? code - 48 : code - 56;
}

/** The payload text of six-bit values. */
export function aisPayloadOf(symbols: readonly number[]): string {
  return String.fromCharCode(...symbols.map((value) => (value < 40 ? value + 48 : value + 56)));
}

/** The six-bit values of a payload text, or nothing when it is not valid. */
export function aisSymbolsOf(payload: string): number[] | undefined {
  if (!PAYLOAD.test(payload)) return undefined;
  const symbols: number[] = [];
  for (let i = 0; i < payload.length; i += 1) symbols.push(symbolAt(payload, i));
  return symbols;
}

/** A payload's bits without the fill bits at its end, or nothing when it is not valid. */
export function sixBitBits(payload: string, fill: number): MessageBits | undefined {
  if (payload.length > PAYLOAD_MAX || !PAYLOAD.test(payload)) return undefined;
  return { payload, length: payload.length * 6 - fill };
}

/** An unsigned field of at most 31 bits, most significant first; 0 when the message does not hold all of it. */
export function ubits({ payload, length }: MessageBits, start: number, width: number): number {
  if (start + width > length) return 0;
  let index = Math.floor(start / 6);
  const skipped = start - index * 6;
  let value = symbolAt(payload, index) & (63 >> skipped);
  let missing = width - 6 + skipped;
  if (missing < 0) return value >> -missing;
  while (missing > 0) {
    const taken = Math.min(missing, 6);
    value = (value << taken) | (symbolAt(payload, ++index) >> (6 - taken));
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
