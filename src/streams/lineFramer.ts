// Cuts the bytes of instruments into their lines.

import { hexDigit } from "../bytes.ts";
import { nmeaChecksum } from "../nmea/sentences/checksum.ts";

export const MAX_LINE_BYTES = 1024;
const MAX_SERIAL_CHARS = 512;

const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;
const BLANK = 32;
const LAST_PRINTED = 126;

type OnLine = (line: string) => void;

/** The bytes of one line so far. */
class LineBuffer {
  private readonly bytes: Uint8Array;
  private length = 0;

  constructor(size: number) {
    this.bytes = new Uint8Array(size);
  }

  /** Whether there was room. */
  add(byte: number): boolean {
    if (this.length === this.bytes.length) return false;
    this.bytes[this.length] = byte;
    this.length += 1;
    return true;
  }

  /** The line without blanks and control characters at its ends, one character a byte; then it begins anew. */
  take(): string {
    let end = this.length;
    while (end > 0 && (this.bytes[end - 1] as number) <= BLANK) end -= 1;
    let start = 0;
    while (start < end && (this.bytes[start] as number) <= BLANK) start += 1;
    this.length = 0;
    return String.fromCharCode(...this.bytes.subarray(start, end));
  }

  clear(): void {
    this.length = 0;
  }
}

/** For networks, whose bytes arrive unharmed. */
export class LineFramer {
  private readonly buffer = new LineBuffer(MAX_LINE_BYTES);

  /** Answers why the rest of the bytes was given up, or null. */
  push(bytes: Uint8Array, onLine: OnLine): string | null {
    for (const byte of bytes) {
      if (byte === LINE_FEED) {
        this.end(onLine);
      } else if (byte !== CARRIAGE_RETURN && !this.buffer.add(byte)) {
        this.buffer.clear();
        return "NMEA sentence too long";
      }
    }
    return null;
  }

  /** What is left is a line too. */
  end(onLine: OnLine): void {
    const line = this.buffer.take();
    if (line !== "") onLine(line);
  }
}

/** For serial lines: hands on only sentences whose checksum holds. */
export class SerialFramer {
  private readonly buffer = new LineBuffer(MAX_SERIAL_CHARS);

  push(bytes: Uint8Array, onSentence: OnLine): void {
    for (const byte of bytes) {
      if (byte === LINE_FEED || byte === CARRIAGE_RETURN) {
        const line = this.buffer.take();
        if (isChecked(line)) onSentence(line);
      } else if (byte < BLANK || byte > LAST_PRINTED || !this.buffer.add(byte)) {
        this.buffer.clear();
      }
    }
  }
}

function isChecked(line: string): boolean {
  const star = line.lastIndexOf("*");
  if (star < 1 || (line[0] !== "$" && line[0] !== "!")) return false;
  const high = hexDigit(line.charCodeAt(star + 1));
  const low = hexDigit(line.charCodeAt(star + 2));
  return high >= 0 && low >= 0 && high * 16 + low === nmeaChecksum(line, 1, star);
}
