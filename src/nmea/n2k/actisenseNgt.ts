// The binary framing in which an NGT gateway passes whole NMEA 2000 messages on.
import { MESSAGE_MAX_BYTES } from "./fastPacket.ts";
import type { N2kFrame } from "./frame.ts";

const DLE = 0x10;
const STX = 0x02;
const ETX = 0x03;

/** Command, length, body and checksum of the longest packet. */
const PACKET_MAX_BYTES = 3 + 255;

/** Where the two kinds of packet keep the address, the payload's length and, right after it, the payload. */
const LAYOUTS = new Map<number, { readonly src?: number; readonly length: number }>([
  [0x93, { src: 5, length: 10 }],
  [0x94, { length: 5 }],
]);

/** Carries a packet that is not complete from one chunk of the stream to the next. */
export class ActisenseNgtBinaryFramer {
  #state: "idle" | "saw-dle" | "packet" | "packet-dle" = "idle";
  #packet: number[] = [];

  /** Every message completed within the chunk, in order, timed by it. */
  accept(chunk: ArrayLike<number>, t: number, source = "actisense-ngt"): N2kFrame[] {
    const frames: N2kFrame[] = [];
    for (let i = 0; i < chunk.length; i += 1) {
      if (!this.#take(chunk[i] as number)) continue;
      const frame = parseActisensePacket(Uint8Array.from(this.#packet), t, source);
      if (frame) frames.push(frame);
    }
    return frames;
  }

  /** Whether the byte ended a packet. */
  #take(byte: number): boolean {
    switch (this.#state) {
      case "idle":
        if (byte === DLE) this.#state = "saw-dle";
        return false;
      case "saw-dle":
        if (byte === STX) {
          this.#packet = [];
          this.#state = "packet";
        } else if (byte !== DLE) {
          this.#state = "idle";
        }
        return false;
      case "packet":
        if (byte === DLE) this.#state = "packet-dle";
        else this.#append(byte);
        return false;
      case "packet-dle":
        if (byte === DLE) {
          // A doubled DLE is a data byte of that value.
          this.#state = "packet";
          this.#append(DLE);
          return false;
        }
        this.#state = "idle";
        return byte === ETX;
    }
  }

  #append(byte: number): void {
    this.#packet.push(byte);
    if (this.#packet.length > PACKET_MAX_BYTES) this.#state = "idle";
  }
}

/** The message in one packet, without its framing; nothing when the packet is damaged or carries something else. */
export function parseActisensePacket(packet: Uint8Array, t: number, source: string): N2kFrame | undefined {
  const [command, bodyLength] = packet;
  if (command === undefined || bodyLength === undefined || packet.length !== bodyLength + 3) return undefined;
  if (packet.reduce((sum, byte) => (sum + byte) & 0xff, 0) !== 0) return undefined;
  const layout = LAYOUTS.get(command);
  if (!layout) return undefined;

  const body = packet.subarray(2, 2 + bodyLength);
  const length = body[layout.length];
  const start = layout.length + 1;
  if (length === undefined || length > MESSAGE_MAX_BYTES || body.length < start + length) return undefined;
  const [, low = 0, middle = 0, high = 0] = body;
  return {
    pgn: low | (middle << 8) | (high << 16),
    src: layout.src === undefined ? 0 : (body[layout.src] ?? 0),
    data: body.slice(start, start + length),
    t,
    source,
    format: "actisense-ngt",
  };
}
