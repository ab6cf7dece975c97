// One line as talker, type and fields, if it is whole.
import type { NmeaSentence } from "../reading.ts";
import { checksumSources, nmeaChecksum, stripTagBlocks, writtenChecksum } from "./checksum.ts";

export interface NmeaRefusal {
  /** The line without white space at its ends and without tag blocks. */
  readonly raw: string;
  readonly reason: "malformed" | "checksum";
}

/** A sentence without a checksum is taken until its source, where one is named, has sent a checksum. */
export function splitSentence(line: string, source?: string): NmeaSentence | NmeaRefusal {
  const raw = stripTagBlocks(line.trim());
  if (!raw.startsWith("$") && !raw.startsWith("!")) return { raw, reason: "malformed" };
  const star = raw.lastIndexOf("*");
  const reason = star < 0 ? missingChecksum(source) : wrongChecksum(raw, star, source);
  if (reason) return { raw, reason };
  const end = star < 0 ? raw.length : star;
  const comma = raw.indexOf(",");
  const addressEnd = comma < 0 || comma > end ? end : comma;
  if (addressEnd < 6) return { raw, reason: "malformed" };
  const address = raw.slice(1, addressEnd).toUpperCase();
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

function wrongChecksum(raw: string, star: number, source?: string): NmeaRefusal["reason"] | undefined {
  const written = star + 2 < raw.length ? writtenChecksum(raw, star) : Number.NaN;
  if (Number.isNaN(written)) return "malformed";
  if (written !== nmeaChecksum(raw, 1, star)) return "checksum";
  if (source) checksumSources.set(source, true);
  return undefined;
}

function missingChecksum(source?: string): NmeaRefusal["reason"] | undefined {
  if (!source) return undefined;
  if (checksumSources.get(source)) return "checksum";
  checksumSources.set(source, false);
  return undefined;
}
