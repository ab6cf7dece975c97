// A position as the line of text that a phone keeps while no page is there. `readFixLine` reads it.
import { utf8 } from "../bytes.ts";
import { crc32 } from "../crc32.ts";
import type { JsonRecord } from "../json.ts";
import { javaFixed, javaFloat } from "./javaNumbers.ts";

const COORDINATE_PLACES = 8;

const numberOf = (value: unknown): number => (typeof value === "number" ? value : Number.NaN);
const measured = (value: unknown): string => (value === undefined || value === null ? "" : javaFloat(numberOf(value)));

/** `fix`: the core's own fix. */
export function trackFixLine(fix: JsonRecord, tag?: string | null): string {
  const { fixTime, lat, lon, acc, sog, cog } = fix;
  const fields = [
    String(Math.trunc(numberOf(fixTime)) || 0),
    javaFixed(numberOf(lat), COORDINATE_PLACES),
    javaFixed(numberOf(lon), COORDINATE_PLACES),
    ...[acc, sog, cog].map(measured),
    ...(typeof tag === "string" ? [tag] : []),
  ];
  const payload = fields.join(",").replace(/[^\0-\x7f]/g, "?");
  return `v1,${payload.length},${payload},${crc32(utf8(payload)).toString(16).padStart(8, "0")}`;
}
