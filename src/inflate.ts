// Compressed bytes of others, inflated up to a limit: a few of them may claim to be very many.
import { Unzlib, unzlibSync } from "fflate";
import { joinedBytes } from "./bytes.ts";

/** More came out than is taken. */
export class TooLong extends Error {}

/** One byte inflates to about a thousand at most, so this bounds what comes out before it is counted. */
const STEP_BYTES = { least: 256, most: 16_384 } as const;

/** Most are no longer than this. To make the memory of a stream, 190 kB, takes many times as long as to inflate them. */
const SHORT_BYTES = { compressed: 2048, whole: 16_384 } as const;

/** Inflates a zlib stream. Throws `TooLong` beyond the limit, and another error for what is no such stream. */
export function inflate(compressed: Uint8Array, maxBytes: number): Uint8Array<ArrayBuffer> {
  if (compressed.length <= SHORT_BYTES.compressed) {
    const whole = unzlibSync(compressed, { out: new Uint8Array(SHORT_BYTES.whole) });
    if (whole.length > maxBytes) throw new TooLong(`more than ${maxBytes} bytes`);
    // Nothing, or as much as there is room for, may come of one that is cut off.
    if (whole.length > 0 && whole.length < SHORT_BYTES.whole) return whole.slice();
  }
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
