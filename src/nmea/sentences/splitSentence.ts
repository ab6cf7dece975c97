// One line as talker, type and fields, if it is whole.
import type { NmeaSentence } from "../reading.ts";
import { lacksChecksum, nmeaChecksum, noteChecksum, stripTagBlocks, writtenChecksum } from "./checksum.ts";

export interface NmeaRefusal {
  /** The line without white space at its ends and without tag blocks. */
  readonly raw: string;
  readonly reason: "malformed" | "checksum";
}

/** A sentence without a checksum is taken until its source, where one is named, has sent such a one with a checksum. */
export function splitSentence(line: string, source?: string): NmeaSentence | NmeaRefusal {
  const raw = stripTagBlocks(line.trim());
  if (!raw.startsWith("$") && !raw.startsWith("!")) return { raw, reason: "malformed" };
  const star = raw.lastIndexOf("*");
  const wrong = star < 0 ? undefined : wrongChecksum(raw, star);
  if (wrong) return { raw, reason: wrong };
  const end = star < 0 ? raw.length : star;
  const comma = raw.indexOf(",");
  const addressEnd = comma < 0 || comma > end ? end : comma;
  if (addressEnd < 6) return { raw, reason: "malformed" };
  const address = raw.slice(1, addressEnd).toUpperCase();
  if (source && star >= 0) noteChecksum(source, address);
  else if (source && lacksChecksum(source, address)) return { raw, reason: "checksum" };
  // A proprietary sentence is known by its whole address field.
  const type = address.startsWith("P") ? address : address.slice(-3);
  return { raw, talker: address.slice(0, 2), type, fields: fieldsBetween(raw, addressEnd, end) };
}

/** The texts behind the commas from `comma` to `end`. Twice as fast as cutting the body out and splitting it. */
function fieldsBetween(raw: string, comma: number, end: number): string[] {
  const fields: string[] = [];
  while (comma < end) {
    const next = raw.indexOf(",", comma + 1);
    const fieldEnd = next < 0 || next > end ? end : next;
    fields.push(raw.slice(comma + 1, fieldEnd));
    comma = fieldEnd;
  }
  return fields;
}

function wrongChecksum(raw: string, star: number): NmeaRefusal["reason"] | undefined {
  const written = star + 2 < raw.length ? writtenChecksum(raw, star) : Number.NaN;
  if (Number.isNaN(written)) return "malformed";
  return written === nmeaChecksum(raw, 1, star) ? undefined : "checksum";
}
