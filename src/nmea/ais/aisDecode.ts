// The positions and static data in the AIS messages that the watch uses; every other type is dropped.
import { round } from "../../numbers.ts";
import {
  type AisDimensions,
  type AisMessage,
  type AisPosition,
  type AisStaticFields,
  cleanAisText,
  cleanStatic,
  mmsiOf,
} from "../aisRecord.ts";
import type { Draft } from "../reading.ts";
import { type MessageBits, sbits, sixBitBits, textBits, ubits } from "./sixBit.ts";

type Content = Pick<AisMessage, "position" | "static">;
type ContentReader = (bits: MessageBits) => Content | undefined;

const classA: ContentReader = (bits) => positionOnly(positionReport(bits, "A"));

const READERS: ReadonlyMap<number, ContentReader> = new Map<number, ContentReader>([
  [1, classA],
  [2, classA],
  [3, classA],
  [5, (bits) => staticOnly(staticFromType5(bits))],
  [18, (bits) => positionOnly(positionReport(bits, "B"))],
  [19, extendedClassB],
  [21, aidToNavigation],
  [24, (bits) => staticOnly(staticFromType24(bits))],
]);

/** The message in a payload, or nothing when it is damaged or of no use to the watch. */
export function decodeAisPayload(payload: string, fill: number, own = false): AisMessage | undefined {
  const bits = sixBitBits(payload, fill);
  if (!bits || bits.length < 38) return undefined;
  const messageType = ubits(bits, 0, 6);
  const mmsi = ubits(bits, 8, 30);
  const content = mmsiOf(mmsi) ? READERS.get(messageType)?.(bits) : undefined;
  if (!content) return undefined;
  const message: Draft<AisMessage> = { messageType, mmsi, own };
  const utcSecond = utcSecondOf(bits, messageType);
  if (utcSecond !== undefined) message.utcSecond = utcSecond;
  if (content.position) message.position = content.position;
  if (content.static) message.static = content.static;
  return message;
}

function utcSecondOf(bits: MessageBits, messageType: number): number | undefined {
  if (messageType <= 3) return bits.length >= 143 ? ubits(bits, 137, 6) : undefined;
  if ((messageType !== 18 && messageType !== 19) || bits.length < 139) return undefined;
  // Some receivers cut class B reports off behind the heading and fill them up with zeros.
  const cutOff = messageType === 18 && ubits(bits, 133, 17) === 0 && ubits(bits, 150, 18) === 0;
  return cutOff && bits.length >= 168 ? undefined : ubits(bits, 133, 6);
}

function positionOnly(position: AisPosition | undefined): Content | undefined {
  return position && { position };
}

function staticOnly(fields: AisStaticFields | undefined): Content | undefined {
  return fields && { static: fields };
}

function extendedClassB(bits: MessageBits): Content | undefined {
  const position = positionReport(bits, "B");
  const fields = bits.length >= 301 ? staticFromType19(bits) : undefined;
  return position && (fields ? { position, static: fields } : { position });
}

function aidToNavigation(bits: MessageBits): Content | undefined {
  const position = atonPosition(bits);
  const name = cleanAisText((textBits(bits, 43, 20) ?? "") + (textBits(bits, 272, 14) ?? ""));
  return position && { position, static: name ? { name } : {} };
}

export function positionReport(bits: MessageBits, cls: "A" | "B"): AisPosition | undefined {
  // Both classes send the same row of fields; class A has its status and rate of turn before it.
  const at = cls === "A" ? 50 : 46;
  if (bits.length < at + 66) return undefined; // Cut off before its coordinates end: they would read as 0° N 0° E.
  return cleanPosition({
    cls,
    sogRaw: ubits(bits, at, 10),
    accurate: ubits(bits, at + 10, 1) === 1,
    lonRaw: sbits(bits, at + 11, 28),
    latRaw: sbits(bits, at + 39, 27),
    cogRaw: ubits(bits, at + 66, 12),
    hdgRaw: ubits(bits, at + 78, 9),
    statusRaw: cls === "A" ? ubits(bits, 38, 4) : undefined,
    rotRaw: cls === "A" ? sbits(bits, 42, 8) : undefined,
  });
}

export function atonPosition(bits: MessageBits): AisPosition | undefined {
  if (bits.length < 219) return undefined;
  const [lonRaw, latRaw] = [sbits(bits, 164, 28), sbits(bits, 192, 27)];
  return cleanPosition({ cls: null, lonRaw, latRaw, sogRaw: 1023, cogRaw: 3600, hdgRaw: 511 });
}

/** The fields of a position as sent: whole numbers, with a value of each that means "not available". */
export interface RawPosition {
  readonly cls: AisPosition["cls"];
  readonly lonRaw: number;
  readonly latRaw: number;
  readonly sogRaw: number;
  readonly cogRaw: number;
  readonly hdgRaw: number;
  readonly rotRaw?: number | undefined;
  readonly statusRaw?: number | undefined;
  readonly accurate?: boolean;
}

/** Nothing without a position: "not available" lies outside the range of latitude and longitude. */
export function cleanPosition(raw: RawPosition): AisPosition | undefined {
  const lat = raw.latRaw / 600_000;
  const lon = raw.lonRaw / 600_000;
  if (Math.abs(lat) > 90 || Math.abs(lon) > 180) return undefined;
  const position: Draft<AisPosition> = {
    lat: round(lat, 6),
    lon: round(lon, 6),
    cls: raw.cls,
    sog: raw.sogRaw === 1023 ? null : raw.sogRaw / 10,
    cog: raw.cogRaw >= 3600 ? null : raw.cogRaw / 10,
    hdg: raw.hdgRaw >= 360 ? null : raw.hdgRaw,
  };
  if (raw.rotRaw !== undefined) position.rot = rateOfTurn(raw.rotRaw);
  if (raw.statusRaw !== undefined) position.status = raw.statusRaw === 15 ? null : raw.statusRaw;
  if (raw.accurate !== undefined) position.accurate = raw.accurate;
  return position;
}

/** Sent as 4.733 times the root of the rate. From 127 on only the side is known, not the rate. */
function rateOfTurn(raw: number): number | null {
  if (Math.abs(raw) >= 127) return null;
  // Adding 0 turns a negative zero into a plain one.
  return round(Math.sign(raw) * (raw / 4.733) ** 2, 1) + 0;
}

export function staticFromType5(bits: MessageBits): AisStaticFields | undefined {
  if (bits.length < 270) return undefined;
  return cleanStatic({
    callsign: textBits(bits, 70, 7),
    name: textBits(bits, 112, 20),
    type: ubits(bits, 232, 8),
    dim: dim(bits, 240, 249, 258, 264),
  });
}

export function staticFromType19(bits: MessageBits): AisStaticFields | undefined {
  return cleanStatic({
    name: textBits(bits, 143, 20),
    type: ubits(bits, 263, 8),
    dim: dim(bits, 271, 280, 289, 295),
  });
}

/** Type 24 comes in two parts: the name, and the rest. */
export function staticFromType24(bits: MessageBits): AisStaticFields | undefined {
  const part = ubits(bits, 38, 2);
  if (part === 0) return cleanStatic({ name: textBits(bits, 40, 20) });
  if (part !== 1) return undefined;
  // A tender (its number begins with 98) sends its mother ship's number where others send their size.
  const isTender = Math.floor(ubits(bits, 8, 30) / 10_000_000) === 98;
  return cleanStatic({
    type: ubits(bits, 40, 8),
    callsign: textBits(bits, 90, 7),
    dim: isTender ? undefined : dim(bits, 132, 141, 150, 156),
  });
}

export function dim(bits: MessageBits, bow: number, stern: number, port: number, starboard: number): AisDimensions {
  return [ubits(bits, bow, 9), ubits(bits, stern, 9), ubits(bits, port, 6), ubits(bits, starboard, 6)];
}
