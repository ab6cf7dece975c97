// Joins the CAN frames of a long NMEA 2000 message.
import type { N2kFrame } from "./frame.ts";

/** The messages that are read and come in several frames; all others are taken as they are. */
export const FAST_PACKET_PGNS: ReadonlySet<number> = new Set([129029, 129038, 129039, 129794, 129809, 129810]);

/** How long a message may take from its first frame. */
const INCOMPLETE_MS = 750;

/** Six bytes in the first frame and seven in each of 31 others. */
export const MESSAGE_MAX_BYTES = 6 + 31 * 7;

interface PendingMessage {
  readonly first: N2kFrame;
  readonly bytes: Uint8Array;
  gathered: number;
  expectedFrame: number;
}

export class FastPacketReassembler {
  /** By sender, kind and sequence number: at most one message each. Oldest first frame first. */
  readonly pending = new Map<string, PendingMessage>();

  /** The frame itself, a whole joined message, or nothing while one is incomplete or when a frame of it was lost. */
  accept(frame: N2kFrame): N2kFrame | undefined {
    this.#expire(frame.t);
    if (!FAST_PACKET_PGNS.has(frame.pgn)) return frame;
    const [control, total] = frame.data;
    if (control === undefined || total === undefined) return undefined;
    const key = `${frame.source}:${frame.src}:${frame.pgn}:${control >> 5}`;
    const counter = control & 0x1f;
    return counter === 0 ? this.#begin(key, frame, total) : this.#goOn(key, frame, counter);
  }

  /** Drops every message whose first frame is too old. */
  #expire(t: number): void {
    for (const [key, { first }] of this.pending) if (t - first.t > INCOMPLETE_MS) this.pending.delete(key);
  }

  #begin(key: string, first: N2kFrame, total: number): N2kFrame | undefined {
    this.pending.delete(key);
    if (total === 0 || total > MESSAGE_MAX_BYTES) return undefined;
    const message = { first, bytes: new Uint8Array(total), gathered: 0, expectedFrame: 1 };
    gather(message, first.data, 2, 8);
    if (message.gathered === total) return { ...first, data: message.bytes };
    this.pending.set(key, message);
    return undefined;
  }

  /** Frames come in order: a lost or repeated one loses the whole message. */
  #goOn(key: string, frame: N2kFrame, counter: number): N2kFrame | undefined {
    const message = this.pending.get(key);
    if (!message) return undefined;
    if (message.expectedFrame !== counter) {
      this.pending.delete(key);
      return undefined;
    }
    gather(message, frame.data, 1, frame.data.length);
    message.expectedFrame += 1;
    const { first, bytes, gathered } = message;
    if (gathered < bytes.length) return undefined;
    this.pending.delete(key);
    return { ...first, t: frame.t, data: bytes };
  }
}

/** Byte by byte: a view of a small array costs more than the copy. What goes beyond the message is filler. */
function gather(message: PendingMessage, data: Uint8Array, from: number, to: number): void {
  for (let i = from; i < to && i < data.length && message.gathered < message.bytes.length; i += 1) {
    message.bytes[message.gathered] = data[i] as number;
    message.gathered += 1;
  }
}
