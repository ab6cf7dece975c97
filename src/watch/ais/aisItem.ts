// The body of the crew item in which AIS messages travel: as heard on the radio, each with its time of receipt.
import type { AisObservation } from "../../data/ais/aisTarget.ts";
import { encodeAisMessage } from "../../nmea/ais/aisEncode.ts";
import { sixBitBits, ubits } from "../../nmea/ais/sixBit.ts";

/** Messages in one body. */
export const AIS_ITEM_MESSAGES = 48;
/** Own identities in one send. */
export const AIS_OWN_MAX = 8;
/** How many of the last messages a device tells from new ones. */
export const AIS_SEEN_MAX = 4096;

export interface AisWireMessage {
  /** GPS time of receipt, ms. */
  readonly t: number;
  /** Its uncertainty, ms. */
  readonly u: number;
  /** Of the boat's own transponder. */
  readonly o: boolean;
  /** Channel; empty where the message was written from a report without one. */
  readonly c: string;
  /** Fill bits, 0 to 5. */
  readonly f: number;
  /** Payload. */
  readonly p: string;
}

/** A number of the own boat that came without a message. */
export interface AisWireOwn {
  readonly t: number;
  readonly u: number;
  /** MMSI. */
  readonly i: number;
}

export interface AisItemBody {
  readonly m: readonly AisWireMessage[];
  /** Only in the first body of a send. */
  readonly o?: readonly AisWireOwn[];
}

/** The radio messages of one observation: none, one or two. */
export function aisWireMessages({ message, time, uncertaintyMs = 0 }: AisObservation): AisWireMessage[] {
  const raws = message.raw ? [message.raw] : encodeAisMessage(message);
  const t = message.receivedAt ?? time;
  return raws.map(({ channel, fill, payload }) => ({
    t,
    u: uncertaintyMs,
    o: message.own,
    c: channel,
    f: fill,
    p: payload,
  }));
}

export const messageKey = ({ t, u, o, c, f, p }: AisWireMessage): string => `${t},${u},${o},${f},${p},${c}`;

export const ownKey = ({ t, u, i }: AisWireOwn): string => `own,${t},${u},${i}`;

/** What a later message of the same kind and vessel replaces; nothing for one too short to tell. */
export function slotOf({ p, f }: AisWireMessage): string | undefined {
  const bits = sixBitBits(p, f);
  if (!bits || bits.length < 42) return undefined;
  const type = ubits(bits, 0, 6);
  // The name and the rest of a class B vessel's identity come in two parts.
  return `${type},${ubits(bits, 8, 30)},${type === 24 ? ubits(bits, 38, 2) : ""}`;
}
