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
  const start = raw.charAt(0);
  if (start !== "$" && start !== "!") return { raw, reason: "malformed" };
  const star = raw.lastIndexOf("*");
  const body = star < 0 ? raw.slice(1) : raw.slice(1, star);
  const reason = star < 0 ? missingChecksum(source) : wrongChecksum(raw, star, body, source);
  if (reason) return { raw, reason };
  const fields = body.split(",");
  const address = fields.shift()?.toUpperCase() ?? "";
  if (address.length < 5) return { raw, reason: "malformed" };
  // A proprietary sentence is known by its whole address field.
  const type = address.startsWith("P") ? address : address.slice(-3);
  return { raw, talker: address.slice(0, 2), type, fields };
}

function wrongChecksum(raw: string, star: number, body: string, source?: string): NmeaRefusal["reason"] | undefined {
  const written = star + 2 < raw.length ? writtenChecksum(raw, star) : Number.NaN;
  if (Number.isNaN(written)) return "malformed";
  if (written !== nmeaChecksum(body)) return "checksum";
  if (source) checksumSources.set(source, true);
  return undefined;
}

function missingChecksum(source?: string): NmeaRefusal["reason"] | undefined {
  if (!source) return undefined;
  if (checksumSources.get(source)) return "checksum";
  checksumSources.set(source, false);
  return undefined;
}
