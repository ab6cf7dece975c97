// AIS reports that a transponder on the NMEA 2000 bus passes on, as AIS message records.
import { validLatLon, wrap360 } from "../../geo.ts";
import { round } from "../../numbers.ts";
import { type AisDimensions, type AisMessage, cleanStatic, mmsiOf } from "../aisRecord.ts";
import { N2kBits } from "./bits.ts";
import { MPS_TO_KT, type N2kFrame, radToDeg, scaled } from "./frame.ts";

/** Transceiver information of this boat's own reports: sent on channel A, on channel B, or not broadcast. */
const OWN_FIRST = 2;
const OWN_LAST = 4;

/** A position report, or nothing without a sender or a position. */
export function aisPosition(frame: N2kFrame, cls: "A" | "B"): AisMessage | null {
  const bits = new N2kBits(frame.data);
  const sender = senderOf(bits);
  // Whole units of 1e-7 degree: the quotient is the nearest number with seven decimals.
  const lon = (bits.s(40, 32) ?? Number.NaN) / 1e7;
  const lat = (bits.s(72, 32) ?? Number.NaN) / 1e7;
  if (!sender || !validLatLon(lat, lon)) return null;

  const utcSecond = bits.u(106, 6);
  const course = radToDeg(scaled(bits.u(112, 16), 1e-4));
  const speed = bits.u(128, 16);
  const transceiver = bits.u(163, 5) ?? 0;
  const heading = radToDeg(scaled(bits.u(168, 16), 1e-4));
  return {
    own: transceiver >= OWN_FIRST && transceiver <= OWN_LAST,
    position: {
      lat,
      lon,
      cls,
      accurate: bits.u(104, 1) === 1,
      sog: speed === undefined ? null : round(speed * 0.01 * MPS_TO_KT, 1),
      cog: course === undefined ? null : wrap360(round(course, 1)),
      hdg: heading === undefined ? null : wrap360(round(heading, 0)),
    },
    ...(utcSecond !== undefined && { utcSecond }),
    ...sender,
  };
}

/** Where each kind of static report keeps its fields, in bits. */
const STATIC_FIELDS = {
  129794: { callsign: 72, name: 128, type: 288, length: 296 },
  129809: { name: 40 },
  129810: { type: 40, callsign: 104, length: 160 },
} as const satisfies Record<number, { callsign?: number; name?: number; type?: number; length?: number }>;

/** A static report, or nothing when it says nothing of the vessel. */
export function aisStatic(frame: N2kFrame, pgn: keyof typeof STATIC_FIELDS): AisMessage | null {
  const bits = new N2kBits(frame.data);
  const sender = senderOf(bits);
  if (!sender) return null;
  const at: { callsign?: number; name?: number; type?: number; length?: number } = STATIC_FIELDS[pgn];
  const fields = cleanStatic({
    name: at.name === undefined ? undefined : bits.text(at.name, 20),
    callsign: at.callsign === undefined ? undefined : bits.text(at.callsign, 7),
    type: at.type === undefined ? undefined : bits.u(at.type, 8),
    dim: at.length === undefined ? undefined : dimensions(bits, at.length),
  });
  return fields ? { own: false, static: fields, ...sender } : null;
}

function senderOf(bits: N2kBits): Pick<AisMessage, "messageType" | "mmsi"> | undefined {
  const messageType = bits.u(0, 6);
  const mmsi = bits.u(8, 32);
  return messageType !== undefined && mmsiOf(mmsi) ? { messageType, mmsi } : undefined;
}

/** Length, beam and the antenna's distances from starboard and bow stand in a row, each in 0.1 m. */
function dimensions(bits: N2kBits, offset: number): AisDimensions | undefined {
  const length = bits.u(offset, 16);
  const beam = bits.u(offset + 16, 16);
  const starboard = bits.u(offset + 32, 16);
  const bow = bits.u(offset + 48, 16);
  if (length === undefined || beam === undefined || starboard === undefined || bow === undefined) return undefined;
  return [bow / 10, Math.max(0, length - bow) / 10, Math.max(0, beam - starboard) / 10, starboard / 10];
}
