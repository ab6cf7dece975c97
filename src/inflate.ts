// Compressed bytes of others, inflated up to a limit: a few of them may claim to be very many.
import { Unzlib } from "fflate";
import { joinedBytes } from "./bytes.ts";

/** More came out than is taken. */
export class TooLong extends Error {}

/** One byte inflates to about a thousand at most, so this bounds what comes out before it is counted. */
const STEP_BYTES = { least: 256, most: 16_384 } as const;

/** Inflates a zlib stream. Throws `TooLong` beyond the limit, and another error for what is no such stream. */
export function inflate(compressed: Uint8Array, maxBytes: number): Uint8Array<ArrayBuffer> {
  const step = Math.min(STEP_BYTES.most, Math.max(STEP_BYTES.least, Math.floor(maxBytes / 1024)));
  const pieces: Uint8Array[] = [];
  let length = 0;
  const inflater = new Unzlib((piece) => {
    pieces.push(piece);
    length += piece.length;
  });
  for (let at = 0; at < compressed.length; at += step) {
    inflater.push(compressed.subarray(at, at + step), at + step >= compressed.length);
    if (length > maxBytes) throw new TooLong(`more than ${maxBytes} bytes`);
  }
  return joinedBytes(pieces);
}
