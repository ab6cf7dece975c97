// Recorded chunks as they are kept and sent: deflated, since a chunk says much the same of every position.
import { zlibSync } from "fflate";
import { inflate } from "../inflate.ts";

/** How a zlib stream begins. A chunk itself begins with a capital letter. */
const ZLIB = 0x78;
/** A whole day of several positions a second. */
const CHUNK_MAX_BYTES = 16 * 1024 * 1024;

const isPacked = ([first]: Uint8Array): boolean => first === ZLIB;

export const packChunk = (bytes: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> =>
  isPacked(bytes) ? bytes : zlibSync(bytes);

/** Older chunks stand as they were written. */
export const unpackChunk = (bytes: Uint8Array): Uint8Array =>
  isPacked(bytes) ? inflate(bytes, CHUNK_MAX_BYTES) : bytes;
