// Finds what may tell where a WebM film was taken. What may stay is a list; anything unknown refuses the film.
import { bytesAt, type FilePatch, readBytes } from "./filePatch.ts";

const WINDOW_BYTES = 1024 * 1024;
const HEAD_MAX_BYTES = 12;

const ID = {
  header: 0x1a45dfa3,
  segment: 0x18538067,
  info: 0x1549a966,
  tracks: 0x1654ae6b,
  cluster: 0x1f43b675,
  entry: 0xae,
  trackType: 0x83,
  void: 0xec,
} as const;
/** Tags, chapters, attachments, and what others have blanked before. */
const BLANKED = new Set<number>([0x1254c367, 0x1043a770, 0x1941a469, ID.void]);
/** Indexes and checksums. */
const KEPT = new Set([0x114d9b74, 0x1c53bb6b, 0xbf]);
/** Of the film's own facts: how time is counted, how long it is, when and with what it was written. */
const INFO_KEPT = new Set([0x2ad7b1, 0x4489, 0x4461, 0x4d80, 0x5741, 0x73a4, 0xbf, ID.void as number]);
const CLUSTER_CHILDREN = new Set([0xe7, 0xa3, 0xa0, 0xa7, 0xab, 0x5854, 0xaf, 0xbf, ID.void as number]);

interface Element {
  readonly id: number;
  readonly start: number;
  readonly body: number;
  /** Null: it is not known where it ends. */
  readonly end: number | null;
}

/** Null: nobody can say that the film is free of it. */
export async function webmMetadataPatches(file: Blob): Promise<readonly FilePatch[] | null> {
  const reader = new ElementReader(file);
  const header = await reader.at(0);
  if (header?.id !== ID.header || header.end === null) return null;
  const patches: FilePatch[] = [];
  for (let at = header.end; at < file.size; ) {
    const segment = await reader.at(at);
    const end = segment?.end ?? file.size;
    if (segment?.id !== ID.segment || end > file.size) return null;
    const found = await segmentPatches(file, reader, segment.body, end);
    if (!found) return null;
    patches.push(...found);
    at = end;
  }
  return patches;
}

async function segmentPatches(
  file: Blob,
  reader: ElementReader,
  from: number,
  to: number,
): Promise<readonly FilePatch[] | null> {
  const patches: FilePatch[] = [];
  for (let at = from; at < to; ) {
    const child = await reader.at(at);
    if (!child) return null;
    const end = child.end ?? (child.id === ID.cluster ? await clusterEnd(reader, child.body, to) : null);
    if (end === null || end > to) return null;
    if (BLANKED.has(child.id)) patches.push(...blank(child, end));
    else if (child.id === ID.info) {
      const children = await childrenOf(file, child.body, end);
      if (!children) return null;
      for (const one of children) if (!INFO_KEPT.has(one.id)) patches.push(...blank(one, one.end ?? end));
    } else if (child.id === ID.tracks) {
      if (!(await webmTracksAreMedia(file, child.body, end))) return null;
    } else if (child.id !== ID.cluster && !KEPT.has(child.id)) return null;
    at = end;
  }
  return patches;
}

/** Of one that was written live: it ends before the first element that is none of its own. */
async function clusterEnd(reader: ElementReader, from: number, to: number): Promise<number | null> {
  let at = from;
  while (at < to) {
    const child = await reader.at(at);
    if (!child) return null;
    if (!CLUSTER_CHILDREN.has(child.id)) return at;
    if (child.end === null || child.end > to) return null;
    at = child.end;
  }
  return at;
}

/** Every track is picture or sound. */
async function webmTracksAreMedia(file: Blob, from: number, to: number): Promise<boolean> {
  const entries = await childrenOf(file, from, to);
  if (!entries) return false;
  for (const { id, body, end } of entries) {
    if (id !== ID.entry) continue;
    const kind = (await childrenOf(file, body, end ?? to))?.find((child) => child.id === ID.trackType);
    if (!kind) return false;
    const value = (await readBytes(file, kind.body, kind.end ?? to)).reduce((sum, byte) => sum * 256 + byte, 0);
    if (value !== 1 && value !== 2) return false;
  }
  return true;
}

async function childrenOf(file: Blob, from: number, to: number): Promise<readonly Element[] | null> {
  const reader = new ElementReader(file);
  const children: Element[] = [];
  for (let at = from; at < to; ) {
    const child = await reader.at(at);
    if (!child || child.end === null || child.end > to) return null;
    children.push(child);
    at = child.end;
  }
  return children;
}

/** As an empty piece of the same size. */
function blank({ start }: Element, end: number): readonly FilePatch[] {
  const size = end - start;
  const lengthBytes = size > 9 ? 8 : 1;
  const head = new Uint8Array(1 + lengthBytes);
  head[0] = ID.void;
  const view = new DataView(head.buffer);
  const left = size - head.length;
  if (lengthBytes === 8) view.setBigUint64(1, BigInt(left) | (1n << 56n));
  else head[1] = 0x80 | left;
  return [bytesAt(start, head), { at: start + head.length, bytes: null, size: left }];
}

/** Reads headers through a window on the file. */
class ElementReader {
  private readonly file: Blob;
  private window: Uint8Array = new Uint8Array();
  private from = 0;

  constructor(file: Blob) {
    this.file = file;
  }

  async at(start: number): Promise<Element | null> {
    const isInside = start >= this.from && start + HEAD_MAX_BYTES <= this.from + this.window.length;
    if (!isInside) {
      this.window = await readBytes(this.file, start, start + WINDOW_BYTES);
      this.from = start;
    }
    const bytes = this.window.subarray(start - this.from);
    const idLength = lengthOf(bytes[0]);
    const sizeLength = lengthOf(bytes[idLength]);
    if (idLength > 4 || sizeLength > 8 || bytes.length < idLength + sizeLength) return null;
    const id = bytes.subarray(0, idLength).reduce((sum, byte) => sum * 256 + byte, 0);
    const marked = bytes.subarray(idLength, idLength + sizeLength);
    const size = marked.reduce((sum, byte, i) => sum * 256 + (i === 0 ? byte & (0xff >> sizeLength) : byte), 0);
    const body = start + idLength + sizeLength;
    const isUnknown = size === 2 ** (7 * sizeLength) - 1 || size >= Number.MAX_SAFE_INTEGER;
    return { id, start, body, end: isUnknown ? null : body + size };
  }
}

/** Of a number that begins with this byte; 9: it is none. */
const lengthOf = (first: number | undefined): number => (first === undefined ? 9 : Math.clz32(first) - 23);
