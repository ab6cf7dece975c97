// Positions that a phone's host wrote down as lines of text while no page was there.

import { utf8 } from "../bytes.ts";
import { crc32 } from "../crc32.ts";
import { type RawFix, validFix } from "./trackFix.ts";

export type HostFix = RawFix & { readonly tag?: string };

const LINE = /^v1,(\d{1,6}),(.*),([0-9a-f]{8})$/s;

/** An empty field is no value, and so is one that the phone could not measure. */
function numberOf(field: string | undefined): number | null {
  const value = field ? Number(field) : Number.NaN;
  return Number.isFinite(value) ? value : null;
}

/** Nothing for a line that is damaged, cut short, or holds no position. */
export function readFixLine(line: string): HostFix | undefined {
  const [, length, payload = "", crc = ""] = LINE.exec(line) ?? [];
  if (Number(length) !== payload.length || crc32(utf8(payload)) !== Number.parseInt(crc, 16)) return undefined;
  const fields = payload.split(",");
  if (fields.length !== 6 && fields.length !== 7) return undefined;
  const [t, lat, lon, accuracy, speed, course] = fields.map(numberOf);
  const tag = fields[6];
  const fix = { t, lat, lon, accuracy, speed, course };
  return validFix(fix) ? { ...fix, ...(tag !== undefined && { tag }) } : undefined;
}
