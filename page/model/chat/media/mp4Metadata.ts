// Finds what may tell where an MP4 film was taken. What may stay is a list; all else is blanked.
import { bytesAt, type FilePatch, readBytes, zeros } from "./filePatch.ts";
import { blankedBox, boxesIn, boxesOfFile, boxWithin, FREE, type Mp4Box, typeAt } from "./mp4Boxes.ts";
import { type ByteRange, mp4SampleRanges } from "./mp4Samples.ts";

/**
 * The movie box is read whole and rewritten in memory, so a film whose moov is larger than this is
 * refused.
 */
const MOOV_MAX_BYTES = 32 * 1024 * 1024;

/**
 * Being listed means only that the box is not blanked whole: moov and moof are cleaned from
 * inside, and mdat loses the samples of other tracks.
 */
const TOP_KEPT = new Set(["ftyp", "styp", "mdat", "moov", "moof", "sidx", "mfra"]);
const MOOV_KEPT = new Set(["mvhd", "mvex", "iods"]);
/** Inside tracks and fragments, by the box around them. */
const INNER_KEPT: ReadonlyMap<string, ReadonlySet<string>> = new Map(
  Object.entries({
    trak: "tkhd edts mdia tref tapt",
    mdia: "mdhd hdlr minf elng",
    minf: "vmhd smhd nmhd gmhd dinf hdlr stbl",
    stbl: "stsd stts ctts cslg stsc stsz stz2 stco co64 stss stsh stps sdtp sbgp sgpd saiz saio subs padb",
    moof: "mfhd traf",
    traf: "tfhd tfdt trun sbgp sgpd saiz saio senc subs sdtp",
  }).map(([box, kept]) => [box, new Set(kept.split(" "))]),
);

/** Null: nobody can say that the film is free of it. */
export async function mp4MetadataPatches(file: Blob): Promise<readonly FilePatch[] | null> {
  const boxes = await boxesOfFile(file);
  const movies = boxes?.filter(({ type }) => type === "moov") ?? [];
  const [movie] = movies;
  // Exactly one moov is needed, since the sample tables of that one box decide which bytes of mdat
  // are blanked.
  if (!boxes || !movie || movies.length > 1 || movie.end - movie.start > MOOV_MAX_BYTES) return null;
  const moov = await readBytes(file, movie.start, movie.end);
  const media = boxes.filter(({ type }) => type === "mdat");
  const patches: FilePatch[] = [];
  const ranges = blankMovie(
    moov,
    media,
    boxes.some(({ type }) => type === "moof"),
  );
  if (!ranges) return null;
  // blankMovie has already written into moov, which goes back as one patch. A film that needs
  // nothing gives an empty list, not null.
  if (ranges.isChanged) patches.push(bytesAt(movie.start, moov));
  for (const [from, to] of merged(ranges.others)) patches.push(zeros(from, to - from));
  for (const box of boxes) {
    if (box.type === "moof") {
      const moof = await readBytes(file, box.start, box.end);
      // The fragment was read into a buffer of its own, so its positions are rebased: a box at
      // 1000 with its body at 1008 becomes 0 and 8.
      const isChanged = blankInside(moof, { ...box, start: 0, body: box.body - box.start, end: moof.length });
      if (isChanged === null) return null;
      if (isChanged) patches.push(bytesAt(box.start, moof));
    } else if (!TOP_KEPT.has(box.type) && box.end > box.body) {
      patches.push(...blankedBox(box));
    }
  }
  return patches;
}

interface Blanked {
  readonly isChanged: boolean;
  /** The data of tracks that are neither picture nor sound. */
  readonly others: readonly ByteRange[];
}

/** Writes into the movie's box. */
function blankMovie(moov: Uint8Array, media: readonly Mp4Box[], hasFragments: boolean): Blanked | null {
  const [whole] = boxesIn(moov, 0, moov.length) ?? [];
  const children = whole && boxesIn(moov, whole.body, whole.end);
  if (!children) return null;
  // Sample tables in moov do not list the samples of fragments. A track that is neither picture
  // nor sound then cannot be located in full, and the film is refused.
  const isFragmented = hasFragments || children.some(({ type }) => type === "mvex");
  const others: ByteRange[] = [];
  let isChanged = false;
  for (const box of children) {
    if (box.type === "cmov") return null;
    if (box.type === "trak") {
      const handler = boxWithin(moov, box, "mdia", "hdlr");
      // In hdlr the kind follows four bytes of version and flags and four reserved ones.
      const kind = handler && typeAt(moov, handler.body + 8);
      if (kind === "vide" || kind === "soun") {
        const isBlanked = blankInside(moov, box);
        if (isBlanked === null) return null;
        isChanged ||= isBlanked;
        continue;
      }
      const ranges = isFragmented ? null : mp4SampleRanges(moov, box);
      const isMedia = ([from, to]: ByteRange) => media.some(({ body, end }) => from >= body && to <= end);
      // Null ranges fail here too. Each range must lie inside the body of one mdat, or zeroing it
      // could destroy the boxes around it.
      if (!ranges?.every(isMedia)) return null;
      others.push(...ranges);
    } else if (MOOV_KEPT.has(box.type) || box.end === box.body) continue;
    // Reached by such a track only after its ranges were read, because blanking wipes the tables
    // they come from.
    blank(moov, box);
    isChanged = true;
  }
  return { isChanged, others };
}

/** Null: the box holds something else than boxes. */
function blankInside(bytes: Uint8Array, box: Mp4Box): boolean | null {
  const kept = INNER_KEPT.get(box.type);
  if (!kept) return false;
  const children = boxesIn(bytes, box.body, box.end);
  if (!children) return null;
  let isChanged = false;
  for (const child of children) {
    // A kept child is searched in turn; one off the list counts as a change only if it has
    // content, so empty boxes cause no patch.
    const isBlanked = kept.has(child.type) ? blankInside(bytes, child) : child.end > child.body;
    if (isBlanked === null) return null;
    if (!kept.has(child.type) && isBlanked) blank(bytes, child);
    isChanged ||= isBlanked;
  }
  return isChanged;
}

/**
 * Only type and content are overwritten. The size stays, so every later box and chunk offset
 * remains valid.
 */
function blank(bytes: Uint8Array, { start, body, end }: Mp4Box): void {
  bytes.set(FREE, start + 4);
  bytes.fill(0, body, end);
}

/**
 * Sorts, then joins ranges that touch or overlap: 30–40, 10–20 and 20–25 become 10–25 and 30–40.
 */
function merged(ranges: readonly ByteRange[]): readonly ByteRange[] {
  const whole: [number, number][] = [];
  for (const [from, to] of ranges.toSorted((a, b) => a[0] - b[0])) {
    const last = whole.at(-1);
    if (last && from <= last[1]) last[1] = Math.max(last[1], to);
    else whole.push([from, to]);
  }
  return whole;
}
