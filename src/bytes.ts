// Bytes joined, and as text and back: base64url, hexadecimal and UTF-8. Script engines without any of these run the core too.

const B64URL = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

const LETTERS = Uint8Array.from(B64URL, (letter) => letter.charCodeAt(0));

/** The value of each character code, -1 for none. The two letters of standard base64 are read as well. */
const SIX = new Int8Array(128).fill(-1);
for (let i = 0; i < LETTERS.length; i += 1) SIX[LETTERS[i] as number] = i;
SIX[43] = 62;
SIX[47] = 63;

/** Bytes or UTF-16 units that are made into text at once. */
const PIECE = 8192;
const NON_ASCII = /[\u0080-\uffff]/;
const HEX = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, "0"));

/** The six bits that a character of a base64url text stands for. */
export function six(code: number): number {
  const value = code < 128 ? (SIX[code] ?? -1) : -1;
  if (value < 0) throw new Error("bad base64url");
  return value;
}

/** Without "=" at the end. */
export function b64url(bytes: Uint8Array): string {
  const codes = new Uint8Array(Math.ceil((bytes.length * 4) / 3));
  let at = 0;
  for (let i = 0; i < bytes.length; i += 3) {
    const bits = ((bytes[i] as number) << 16) | ((bytes[i + 1] ?? 0) << 8) | (bytes[i + 2] ?? 0);
    // Letters past the end of a last short group fall outside the array and are dropped.
    codes[at] = LETTERS[bits >> 18] as number;
    codes[at + 1] = LETTERS[(bits >> 12) & 63] as number;
    codes[at + 2] = LETTERS[(bits >> 6) & 63] as number;
    codes[at + 3] = LETTERS[bits & 63] as number;
    at += 4;
  }
  return textOfUnits(codes);
}

/** Throws "bad base64url" or "bad base64url length". */
export function fromB64url(text: string): Uint8Array<ArrayBuffer> {
  let length = text.length;
  while (length > 0 && text.charCodeAt(length - 1) === 61) length -= 1;
  const rest = length % 4;
  if (rest === 1) {
    for (let i = 0; i < length; i += 1) six(text.charCodeAt(i));
    throw new Error("bad base64url length");
  }
  const whole = length - rest;
  const bytes = new Uint8Array((whole / 4) * 3 + (rest === 0 ? 0 : rest - 1));
  let at = 0;
  for (let i = 0; i < whole; i += 4) {
    const bits =
      (six(text.charCodeAt(i)) << 18) |
      (six(text.charCodeAt(i + 1)) << 12) |
      (six(text.charCodeAt(i + 2)) << 6) |
      six(text.charCodeAt(i + 3));
    bytes[at] = bits >> 16;
    bytes[at + 1] = bits >> 8;
    bytes[at + 2] = bits;
    at += 3;
  }
  if (rest > 0) {
    const bits = (six(text.charCodeAt(whole)) << 10) | (six(text.charCodeAt(whole + 1)) << 4);
    bytes[at] = bits >> 8;
    if (rest === 3) bytes[at + 1] = bits | (six(text.charCodeAt(whole + 2)) >> 2);
  }
  return bytes;
}

/** Nothing for what is no base64url text. */
export function parseB64url(value: unknown): Uint8Array<ArrayBuffer> | undefined {
  if (typeof value !== "string") return undefined;
  try {
    return fromB64url(value);
  } catch {
    return undefined;
  }
}

export function hex(bytes: Uint8Array): string {
  let text = "";
  for (const byte of bytes) text += HEX[byte];
  return text;
}

/** Throws "bad hex" unless the text is pairs of hexadecimal digits. */
export function unhex(text: string): Uint8Array<ArrayBuffer> {
  if (text.length % 2 !== 0 || /[^0-9a-f]/i.test(text)) throw new Error("bad hex");
  const bytes = new Uint8Array(text.length / 2);
  for (let i = 0; i < bytes.length; i += 1) {
    bytes[i] = (hexDigit(text.charCodeAt(i * 2)) << 4) | hexDigit(text.charCodeAt(i * 2 + 1));
  }
  return bytes;
}

/** The value of a hexadecimal digit's character code, -1 for none. */
export function hexDigit(code: number): number {
  if (code >= 48 && code <= 57) return code - 48;
  const letter = code | 32;
  return letter >= 97 && letter <= 102 ? letter - 87 : -1;
}

/** A lone surrogate is written as the three bytes of its own value. */
export function utf8(text: string): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(utf8Length(text));
  if (bytes.length === text.length) {
    for (let i = 0; i < bytes.length; i += 1) bytes[i] = text.charCodeAt(i);
    return bytes;
  }
  let at = 0;
  const put = (byte: number) => {
    bytes[at] = byte;
    at += 1;
  };
  for (let i = 0; i < text.length; i += 1) {
    const code = text.codePointAt(i) ?? 0;
    if (code < 0x80) {
      put(code);
    } else if (code < 0x800) {
      put(0xc0 | (code >> 6));
      put(0x80 | (code & 63));
    } else if (code < 0x10000) {
      put(0xe0 | (code >> 12));
      put(0x80 | ((code >> 6) & 63));
      put(0x80 | (code & 63));
    } else {
      put(0xf0 | (code >> 18));
      put(0x80 | ((code >> 12) & 63));
      put(0x80 | ((code >> 6) & 63));
      put(0x80 | (code & 63));
      i += 1;
    }
  }
  return bytes;
}

/** The length of `utf8(text)`, counted without making it: hosts size every input and request by it. */
export function utf8Length(text: string): number {
  const first = text.search(NON_ASCII);
  let length = text.length;
  if (first < 0) return length;
  for (let i = first; i < text.length; i += 1) {
    const unit = text.charCodeAt(i);
    if (unit < 0x80) continue;
    length += unit < 0x800 ? 1 : 2;
    if (unit >= 0xd800 && unit < 0xdc00 && (text.charCodeAt(i + 1) & 0xfc00) === 0xdc00) i += 1;
  }
  return length;
}

/** Lenient: never throws, and a byte that begins no character gives U+FFFD. */
export function fromUtf8(bytes: Uint8Array): string {
  let text = "";
  for (let start = 0; start < bytes.length; ) {
    let end = Math.min(bytes.length, start + PIECE);
    // No character is cut: its further bytes begin with the bits 10.
    while (end < bytes.length && ((bytes[end] as number) & 0xc0) === 0x80) end += 1;
    const piece = bytes.subarray(start, end);
    // Most texts are plain ASCII in the main, which needs no decoding.
    text += textOfUnits(isAscii(piece) ? piece : unitsOf(piece));
    start = end;
  }
  return text;
}

function isAscii(bytes: Uint8Array): boolean {
  let seen = 0;
  for (let i = 0; i < bytes.length; i += 1) seen |= bytes[i] as number;
  return seen < 0x80;
}

function unitsOf(bytes: Uint8Array): Uint16Array {
  // No sequence gives more units than it has bytes.
  const units = new Uint16Array(bytes.length);
  let count = 0;
  let at = 0;
  while (at < bytes.length) {
    const lead = bytes[at] as number;
    const more = followers(lead);
    if (more < 0 || at + more >= bytes.length) {
      units[count] = 0xfffd;
      count += 1;
      at += 1;
      continue;
    }
    let code = more === 0 ? lead : lead & (63 >> more);
    for (let i = 1; i <= more; i += 1) code = (code << 6) | ((bytes[at + i] as number) & 63);
    at += more + 1;
    if (code > 0x10ffff) code = 0xfffd;
    if (code > 0xffff) {
      units[count] = 0xd800 | ((code - 0x10000) >> 10);
      count += 1;
      code = 0xdc00 | (code & 0x3ff);
    }
    units[count] = code;
    count += 1;
  }
  return units.subarray(0, count);
}

/** How many bytes follow a lead byte, -1 for a byte that leads nothing. */
function followers(lead: number): number {
  if (lead < 0x80) return 0;
  if (lead < 0xc0 || lead > 0xf7) return -1;
  if (lead < 0xe0) return 1;
  return lead < 0xf0 ? 2 : 3;
}

/** In pieces, because a call takes only so many arguments. */
function textOfUnits(units: Uint8Array | Uint16Array): string {
  let text = "";
  for (let i = 0; i < units.length; i += PIECE) {
    text += Reflect.apply(String.fromCharCode, null, units.subarray(i, i + PIECE));
  }
  return text;
}

/** Pieces one after the other, in a plain array: the slices of a Node buffer would be no copies. */
export function joinedBytes(pieces: readonly ArrayLike<number>[]): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(pieces.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const piece of pieces) {
    bytes.set(piece, at);
    at += piece.length;
  }
  return bytes;
}
