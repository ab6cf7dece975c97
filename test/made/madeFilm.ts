// Boxes of a made MP4 film.
import { utf8 } from "../../src/bytes.ts";

export type FilmPart = string | Uint8Array | readonly number[];

export const joined = (...parts: readonly FilmPart[]): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(parts.flatMap((part) => [...(typeof part === "string" ? utf8(part) : part)]));

export const u32 = (value: number): number[] => [24, 16, 8, 0].map((shift) => (value >>> shift) & 255);

export const box = (type: string, ...parts: readonly FilmPart[]): Uint8Array<ArrayBuffer> => {
  const body = joined(...parts);
  return joined(u32(body.length + 8), type, body);
};

/** A track of pictures ("vide"), of sound ("soun") or of anything else, with the boxes that say where its samples lie. */
export const track = (kind: string, ...samples: readonly FilmPart[]): Uint8Array<ArrayBuffer> =>
  box("trak", box("tkhd", "tk"), box("mdia", box("hdlr", u32(0), u32(0), kind), box("minf", box("stbl", ...samples))));
