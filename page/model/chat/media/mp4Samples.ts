// Where in an MP4 film the data of one track lie.
import { boxWithin, type Mp4Box, viewOf } from "./mp4Boxes.ts";

/**
 * Positions count from the start of the file, and `to` is exclusive.
 */
export type ByteRange = readonly [from: number, to: number];

/** Null: its tables do not agree. */
export function mp4SampleRanges(moov: Uint8Array, track: Mp4Box): readonly ByteRange[] | null {
  const table = (type: string) => boxWithin(moov, track, "mdia", "minf", "stbl", type);
  const [sizes, chunks, offsets] = [table("stsz"), table("stsc"), table("stco") ?? table("co64")];
  if (!sizes || !chunks || !offsets) return null;
  const view = viewOf(moov);
  // A size other than zero holds for all samples; zero means that a list of single sizes follows
  // at body + 12.
  const oneSize = view.getUint32(sizes.body + 4);
  const count = view.getUint32(sizes.body + 8);
  const runs = view.getUint32(chunks.body + 4);
  const chunkCount = view.getUint32(offsets.body + 4);
  const isWide = offsets.type === "co64";
  const ranges: ByteRange[] = [];
  let sample = 0;
  let run = -1;
  for (let chunk = 0; chunk < chunkCount; chunk += 1) {
    // Runs name their first chunk counting from 1. With runs starting at 1 and 4, chunks 0 to 2
    // use the first and chunk 3 moves on to the second.
    while (run + 1 < runs && view.getUint32(chunks.body + 8 + 12 * (run + 1)) <= chunk + 1) run += 1;
    const samples = run < 0 ? 0 : view.getUint32(chunks.body + 12 + 12 * run);
    // Checked before the sizes are read, which keeps the loop below within the stated count.
    if (sample + samples > count) return null;
    let length = oneSize * samples;
    if (oneSize === 0)
      for (let i = 0; i < samples; i += 1) length += view.getUint32(sizes.body + 12 + 4 * (sample + i));
    sample += samples;
    const at = offsets.body + 8 + (isWide ? 8 : 4) * chunk;
    const from = isWide ? Number(view.getBigUint64(at)) : view.getUint32(at);
    if (length > 0) ranges.push([from, from + length]);
  }
  return sample === count ? ranges : null;
}
