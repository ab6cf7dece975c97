// One NMEA 2000 message, and the units that its fields come in.

import { hex, hexDigit } from "../../bytes.ts";
import { DEG, wrap360 } from "../../geo.ts";
import { M_PER_NM } from "../../units.ts";
import type { NmeaSentence } from "../reading.ts";

export type N2kFormat = "yd-raw" | "actisense-ascii" | "pcdin" | "mxpgn" | "actisense-ngt";

/** A single CAN frame, or a whole message once its fast packets are joined. */
export interface N2kFrame {
  readonly pgn: number;
  /** Address of the sending device, 0 to 255; 0 where the gateway tells none. */
  readonly src: number;
  readonly data: Uint8Array;
  /** The host's receipt on the wall clock, ms: never a time that the gateway wrote. */
  readonly t: number;
  /** The input that the bytes came from. */
  readonly source: string;
  readonly format: N2kFormat;
}

export const MPS_TO_KT = 3600 / M_PER_NM;
export const KELVIN_TO_C = -273.15;

/** A field in its unit. */
export function scaled(raw: number | undefined, resolution: number): number | undefined {
  return raw === undefined ? undefined : raw * resolution;
}

const CAN_ID_MAX = 0x1fffffff;
/** From this PDU format on a message goes to everyone, and its "PDU specific" byte belongs to the PGN. */
const FIRST_BROADCAST_FORMAT = 240;

/** The frame of one CAN frame, or nothing when the identifier has more than 29 bits. */
export function frameFromCanId(
  canId: number,
  data: Uint8Array,
  t: number,
  source: string,
  format: N2kFormat,
): N2kFrame | undefined {
  if (!(canId >= 0 && canId <= CAN_ID_MAX)) return undefined;
  const pduFormat = (canId >>> 16) & 0xff;
  const pduSpecific = pduFormat >= FIRST_BROADCAST_FORMAT ? (canId >>> 8) & 0xff : 0;
  const dataPage = (canId >>> 24) & 1;
  return { pgn: (dataPage << 16) | (pduFormat << 8) | pduSpecific, src: canId & 0xff, data, t, source, format };
}

/** The bytes of a hexadecimal text with or without blanks, or nothing when it is none. */
export function parseHexBytes(text: string, reversePairs = false): Uint8Array | undefined {
  let digits = 0;
  for (let i = 0; i < text.length; i += 1) {
    if (hexDigit(text.charCodeAt(i)) >= 0) digits += 1;
    else if (text.charAt(i).trim() !== "") return undefined;
  }
  if (digits === 0 || digits % 2 !== 0) return undefined;
  const bytes = new Uint8Array(digits / 2);
  let at = 0;
  for (let i = 0; i < text.length; i += 1) {
    const digit = hexDigit(text.charCodeAt(i));
    if (digit < 0) continue;
    bytes[at >> 1] = ((bytes[at >> 1] as number) << 4) | digit;
    at += 1;
  }
  return reversePairs ? bytes.reverse() : bytes;
}

/** The sentence that a reading out of this frame stands for. */
export function sentenceFor(frame: N2kFrame, type: string): NmeaSentence {
  const pgn = `${frame.pgn}`;
  const src = `${frame.src}`;
  const data = hex(frame.data).toUpperCase();
  return { raw: `N2K:${pgn}:${src}:${data}`, talker: "N2", type, fields: [pgn, src, data] };
}

/** Degrees in [0, 360). */
export function radToDeg(radians: number | undefined): number | undefined {
  return radians === undefined ? undefined : wrap360(radians / DEG);
}

export function signedRadToDeg(radians: number | undefined): number | undefined {
  return radians === undefined ? undefined : radians / DEG;
}
