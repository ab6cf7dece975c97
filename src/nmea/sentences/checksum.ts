// Tag blocks and checksums of sentences, and which sources send checksums at all.
import { hexDigit } from "../../bytes.ts";

/** Whether each named source was ever seen to send a checksum: from then on a sentence of it without one is damaged. */
export const checksumSources = new Map<string, boolean>();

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
