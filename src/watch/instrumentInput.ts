// What hosts and pages hand in of instruments, each field looked at before it is used.
import { attitudeReading, crewInstrumentReadingsFromWire, depthReading } from "../crew/relayedReadings.ts";
import { type AisObservation, MOTION_FIELDS } from "../data/ais/aisTarget.ts";
import { parsePlace } from "../geo.ts";
import { asText, isRecord, listOf } from "../json.ts";
import { aisFromRaw } from "../nmea/ais/aisNmeaDecoder.ts";
import {
  type AisDimensions,
  type AisMessage,
  type AisPosition,
  type AisRaw,
  type AisStaticFields,
  cleanStatic,
  mmsiOf,
} from "../nmea/aisRecord.ts";
import type { DepthReading, Draft, InstrumentSnapshot } from "../nmea/reading.ts";
import { isFiniteNumber, isPositiveNumber } from "../numbers.ts";
import { ATTITUDE_HISTORY_LIMIT } from "../time/freshness.ts";
import type { CoreInput } from "./input.ts";

/** The longest name that a message can hold. */
const AIS_TEXT_MAX = 34;

export interface ReceivedLine {
  readonly text: string;
  /** The connection that delivered it. */
  readonly source: string;
  /** Its receipt, wall ms. */
  readonly time: number;
}

/** The lines of an "nmea" or "nmea-batch" input received at `t`. */
export function linesOf(input: CoreInput, t: number): ReceivedLine[] {
  // An "nmea" input is itself its one line, with `sentence`, `source` and `time` at the top level.
  // A batch keeps such records under `lines`.
  const batch: readonly unknown[] = input.kind === "nmea" ? [input] : listOf(input.lines);
  return batch.flatMap((line) => {
    if (!isRecord(line) || typeof line.sentence !== "string") return [];
    // A missing, empty or non-text source becomes "instrument", so later parts can rely on a
    // non-empty name.
    const source = typeof line.source === "string" && line.source !== "" ? line.source : "instrument";
    return [{ text: line.sentence, source, time: [line.time, line.receivedAt].find(isFiniteNumber) ?? t }];
  });
}

/** A "depth-sample" input received at `t`. */
export function parseDepthSample(input: CoreInput, t: number): DepthReading | undefined {
  // The four measuring fields go on unread, as depthReading judges them. Only the time is settled
  // here: one that is not finite gives way to the receipt time `t`.
  const { depthBelowTransducerM, noBottom, reference, offsetM, time } = input;
  const origin = { source: "DPT", talker: "", time: isFiniteNumber(time) ? time : t };
  return depthReading({ depthBelowTransducerM, noBottom, reference, offsetM, ...origin });
}

/** A snapshot that was put together elsewhere. What only helps to choose among its sources stays there. */
export function parseInstrumentSnapshot(value: unknown): InstrumentSnapshot | null {
  // Null means that the value is no record at all. A record with unusable fields still yields a
  // snapshot, just without those fields.
  if (!isRecord(value)) return null;
  const snapshot: Draft<InstrumentSnapshot> = { ...crewInstrumentReadingsFromWire(value) };
  const { hdop, gpsError, _attitudeHistory: history } = value;
  // A zero or negative HDOP is dropped, and so is one without a finite time, since its age could
  // not be told. A missing talker alone does no harm and becomes empty text.
  if (isRecord(hdop) && isPositiveNumber(hdop.hdop) && isFiniteNumber(hdop.time)) {
    snapshot.hdop = { hdop: hdop.hdop, talker: asText(hdop.talker) ?? "", time: hdop.time };
  }
  if (isRecord(gpsError) && isFiniteNumber(gpsError.horizontalErrorM) && isFiniteNumber(gpsError.time)) {
    const { source, talker, time, horizontalErrorM } = gpsError;
    snapshot.gpsError = { source: asText(source) ?? "", talker: asText(talker) ?? "", time, horizontalErrorM };
  }
  if (Array.isArray(history)) {
    // The cut comes before the parsing, so an overlong list costs no more than the limit. It keeps
    // the end of the list, and entries that turn out unusable are not made up for by earlier ones.
    const attitudes = history.slice(-ATTITUDE_HISTORY_LIMIT).map(attitudeReading);
    snapshot._attitudeHistory = attitudes.filter((attitude) => attitude !== undefined);
  }
  return snapshot;
}

/** An AIS report heard elsewhere. One that brings its radio message is read from that. */
export function parseAisObservation(value: unknown): AisObservation | null {
  // Without a finite time or a message record the whole report is refused, whereas a bad position
  // or bad static data below only drops that part.
  if (!isRecord(value) || !isFiniteNumber(value.time) || !isRecord(value.message)) return null;
  const { time, uncertaintyMs } = value;
  const { raw, own, mmsi, messageType, position, static: fields } = value.message;
  const radio = parseRaw(raw);
  // A usable raw payload decides alone: if decoding it gives nothing, the report is refused, and
  // the separate fields are not tried instead. Without one, a valid MMSI is the least that is
  // needed, and an unusable message type becomes 0.
  const message = radio
    ? aisFromRaw(radio, own === true, time)
    : mmsiOf(mmsi) && {
        messageType: isFiniteNumber(messageType) ? messageType : 0,
        mmsi,
        own: own === true,
        ...parsePosition(position),
        ...parseStatic(fields),
      };
  if (!message) return null;
  // A negative or non-finite uncertainty is left out, and the report is kept without it.
  return { message, time, ...(isFiniteNumber(uncertaintyMs) && uncertaintyMs >= 0 && { uncertaintyMs }) };
}

function parseRaw(value: unknown): AisRaw | null {
  // Payload and fill are both required before a message counts as raw; a missing channel becomes
  // empty text.
  if (!isRecord(value) || typeof value.payload !== "string" || !isFiniteNumber(value.fill)) return null;
  return { payload: value.payload, fill: value.fill, channel: asText(value.channel) ?? "" };
}

function parsePosition(value: unknown): Pick<AisMessage, "position"> | null {
  const place = parsePlace(value);
  if (!place || !isRecord(value)) return null;
  const { cls, accurate } = value;
  // A class other than "A" or "B" becomes null, so the position is kept with its class unknown.
  const position: Draft<AisPosition> = { ...place, cls: cls === "A" || cls === "B" ? cls : null };
  if (typeof accurate === "boolean") position.accurate = accurate;
  for (const field of MOTION_FIELDS) {
    const n = value[field];
    // Null is copied as it stands, while a field of a wrong type is left out. A `sog` of "fast"
    // therefore leaves no `sog` at all.
    if (n === null || isFiniteNumber(n)) position[field] = n;
  }
  return { position };
}

function parseStatic(value: unknown): Pick<AisMessage, "static"> | null {
  if (!isRecord(value)) return null;
  const { name, callsign, type, dim } = value;
  // Both texts are cut to 34 characters before cleaning, so a page cannot hand in names of
  // unbounded length. When cleanStatic leaves nothing, the message gets no `static` key.
  const fields: AisStaticFields | undefined = cleanStatic({
    name: (asText(name) ?? "").slice(0, AIS_TEXT_MAX),
    callsign: (asText(callsign) ?? "").slice(0, AIS_TEXT_MAX),
    type: isFiniteNumber(type) ? type : undefined,
    dim: isDimensions(dim) ? dim : undefined,
  });
  return fields ? { static: fields } : null;
}

function isDimensions(value: unknown): value is AisDimensions {
  // Exactly four finite numbers are needed; [1, 2] is refused whole rather than filled up.
  return Array.isArray(value) && value.length === 4 && value.every(isFiniteNumber);
}
