// Tag blocks and checksums of sentences, and which instruments send checksums at all.
import { hexDigit } from "../../bytes.ts";
import { keepRecent } from "../../keepRecent.ts";

/** Names come from outside: more than any boat has. */
const SOURCES_MAX = 64;
const ADDRESSES_MAX = 1024;
/** So many in a row without a checksum are not damaged: they come from another instrument than those before. */
const DAMAGED_MAX = 10;
/**
 * The address fields of the sentences that each source sends with a checksum, and how many of each have come without one
 * since.
 */
const checked = new Map<string, Map<string, number>>();

/** From now on such a sentence of that source is damaged without a checksum; its other ones may have none. */
export function noteChecksum(source: string, address: string): void {
  let addresses = checked.get(source);
  if (!addresses || (addresses.size >= ADDRESSES_MAX && !addresses.has(address))) {
    addresses = new Map();
    keepRecent(checked, source, addresses, SOURCES_MAX);
  }
  addresses.set(address, 0);
}

/** Whether a sentence without a checksum has lost it on its way. */
export function lacksChecksum(source: string, address: string): boolean {
  const addresses = checked.get(source);
  const before = addresses?.get(address);
  if (!addresses || before === undefined || before >= DAMAGED_MAX) return false;
  addresses.set(address, before + 1);
  return true;
}

/** The exclusive-or of the text's character codes, or of those in a part of it. */
export function nmeaChecksum(text: string, start = 0, end = text.length): number {
  let sum = 0;
  for (let i = start; i < end; i++) sum ^= text.charCodeAt(i);
  return sum;
}

/** The line without the blocks between backslashes that a gateway puts before the sentence. */
export function stripTagBlocks(line: string): string {
  while (line.startsWith("\\")) {
    const end = line.indexOf("\\", 1);
    if (end < 0) break;
    line = line.slice(end + 1).trimStart();
  }
  return line;
}

/** The checksum written behind the star at that index; not a number when there is none to read. */
export function writtenChecksum(line: string, star: number): number {
  const first = hexDigit(line.charCodeAt(star + 1));
  const second = hexDigit(line.charCodeAt(star + 2));
  if (first >= 0) return second >= 0 ? first * 16 + second : first;
  const lead = line.charAt(star + 1);
  if (second < 0 || !(lead === "+" || lead === "-" || lead.trim() === "")) return Number.NaN;
  return lead === "-" ? -second : second;
}

/** The parts between the commas of a "$" line whose checksum holds, the address field first; otherwise nothing. */
export function verifyNmeaChecksum(line: string): string[] | undefined {
  const text = line.trim();
  const star = text.lastIndexOf("*");
  if (!text.startsWith("$") || star < 0 || star + 2 >= text.length) return undefined;
  return writtenChecksum(text, star) === nmeaChecksum(text, 1, star) ? text.slice(1, star).split(",") : undefined;
}
