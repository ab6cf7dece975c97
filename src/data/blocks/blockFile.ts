// Opens a block file, an archive in the form of PMTiles 3 with nothing compressed, and finds the tiles in it.
import { fromUtf8 } from "../../bytes.ts";
import type { TileAnswer } from "./answers.ts";
import { BlockCorrupt, BlockUnsupported } from "./blockErrors.ts";
import { type BlockMeta, type BlockSource, type ByteKind, isByteKind, parseBlockMeta } from "./blockMeta.ts";
import { decodePayload } from "./rasterPayload.ts";
import { type ByteCursor, readSize } from "./varint.ts";

const HEADER_BYTES = 127;
const ARCHIVE_VERSION = 3;
const NOT_COMPRESSED = 1;
/** The root and three levels of leaves. */
const MAX_DIRECTORIES = 4;
/** The archive numbers its tiles down to this zoom. */
const MAX_ZOOM = 26;

export const ENVELOPE_MAGIC = [0x51, 0x4d, 0x45] as const;
export const ENVELOPE_VERSION = 1;

export type DecodedTile =
  | { readonly kind: "rgba"; readonly bytes: Uint8Array<ArrayBuffer>; readonly width: number; readonly height: number }
  | { readonly kind: ByteKind; readonly bytes: Uint8Array<ArrayBuffer> };

export interface TilePayload {
  readonly codec: string;
  readonly type: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

/** Bytes from the first up to the second position. */
export type Span = readonly [from: number, to: number];

export interface DirectoryEntry {
  readonly tileId: number;
  readonly offset: number;
  readonly length: number;
  /** How many tiles in a row share the data; 0 for a pointer to a leaf directory. */
  readonly runLength: number;
}

/** The number of a tile in the archive: zoom by zoom, along a Hilbert curve. */
export function archiveTileId(z: number, x: number, y: number): number {
  if (z > MAX_ZOOM) throw new BlockCorrupt(`no tile ids at zoom ${z}`);
  let id = (4 ** z - 1) / 3;
  for (let side = 2 ** z / 2; side >= 1; side /= 2) {
    const east = x & side;
    const south = y & side;
    id += ((3 * east) ^ south) * side;
    if (south === 0) [x, y] = east === 0 ? [y, x] : [side - 1 - y, side - 1 - x];
  }
  return id;
}

/** Throws `BlockCorrupt` when the file cannot be opened. */
export function decodeBlock(bytes: Uint8Array): OpenBlock {
  return new OpenBlock(bytes);
}

/** Owns the file's bytes while it lives. What it hands out are copies. */
export class OpenBlock {
  readonly meta: BlockMeta;
  readonly #bytes: Uint8Array;
  readonly #root: readonly DirectoryEntry[];
  readonly #leaves = new Map<number, readonly DirectoryEntry[]>();
  readonly #leavesAt: number;
  readonly #tilesAt: number;
  readonly #sources: ReadonlyMap<string, number>;

  constructor(bytes: Uint8Array) {
    if (bytes.length < HEADER_BYTES) throw new BlockCorrupt("shorter than a header");
    const header = new DataView(bytes.buffer, bytes.byteOffset, HEADER_BYTES);
    if (header.getUint8(7) !== ARCHIVE_VERSION) throw new BlockCorrupt(`PMTiles spec ${header.getUint8(7)}`);
    if (header.getUint8(97) !== NOT_COMPRESSED || header.getUint8(98) !== NOT_COMPRESSED) {
      throw new BlockCorrupt("compressed inside");
    }
    const position = (at: number) => header.getUint32(at + 4, true) * 2 ** 32 + header.getUint32(at, true);
    this.#bytes = bytes;
    this.#leavesAt = position(40);
    this.#tilesAt = position(56);
    this.meta = readMeta(bytes, this.#section(position(24), position(32)));
    this.#root = readDirectory(bytes, ...this.#section(position(8), position(16)));
    this.#sources = new Map(this.meta.sources.map(({ key }, i) => [key, i]));
  }

  /** A tile decoded. Throws `BlockCorrupt`, or `BlockUnsupported` for a source of a newer form. */
  tile(source: string, z: number, x: number, y: number): TileAnswer<DecodedTile> {
    const found = this.#find(source, z, x, y);
    if (typeof found !== "object") return found;
    const [{ codec, type }, span] = found;
    if (isByteKind(type)) return { kind: type, bytes: this.#bytes.slice(...span) };
    const { width, height, rgba } = decodePayload(codec, this.#bytes.subarray(...span));
    return { kind: "rgba", bytes: rgba, width, height };
  }

  /** The same tile as it is coded. */
  payload(source: string, z: number, x: number, y: number): TileAnswer<TilePayload> {
    const found = this.#find(source, z, x, y);
    if (typeof found !== "object") return found;
    const [{ codec, type }, span] = found;
    return { codec, type, bytes: this.#bytes.slice(...span) };
  }

  #find(key: string, z: number, x: number, y: number): TileAnswer<[source: BlockSource, span: Span]> {
    const index = this.#sources.get(key) ?? -1;
    const source = this.meta.sources[index];
    const [tz, tx, ty] = this.meta.tile;
    if (!source || z < source.zooms[0] || z > source.zooms[1]) return undefined;
    if (z < tz || x >> (z - tz) !== tx || y >> (z - tz) !== ty) return undefined;
    if (source.unsupported) throw new BlockUnsupported(key, source.codec, source.type);
    const entry = this.#entry(archiveTileId(z, x, y));
    if (!entry) return "absent";
    const span = readEnvelope(this.#bytes, ...this.#section(this.#tilesAt + entry.offset, entry.length)).get(index);
    if (!span) return "absent";
    return span[0] === span[1] ? "missing" : [source, span];
  }

  #entry(tileId: number): DirectoryEntry | undefined {
    let directory = this.#root;
    for (let depth = 1; ; depth += 1) {
      const entry = lastUpTo(directory, tileId);
      if (!entry) return undefined;
      if (entry.runLength > 0) return tileId < entry.tileId + entry.runLength ? entry : undefined;
      if (depth === MAX_DIRECTORIES) throw new BlockCorrupt("directories too deep");
      directory = this.#leaf(entry);
    }
  }

  #leaf({ offset, length }: DirectoryEntry): readonly DirectoryEntry[] {
    let leaf = this.#leaves.get(offset);
    if (!leaf) {
      leaf = readDirectory(this.#bytes, ...this.#section(this.#leavesAt + offset, length));
      this.#leaves.set(offset, leaf);
    }
    return leaf;
  }

  #section(at: number, length: number): Span {
    if (at < 0 || at + length > this.#bytes.length) throw new BlockCorrupt("section past the end");
    return [at, at + length];
  }
}

function readMeta(bytes: Uint8Array, span: Span): BlockMeta {
  let json: unknown;
  try {
    json = JSON.parse(fromUtf8(bytes.subarray(...span)));
  } catch {
    throw new BlockCorrupt("meta is not JSON");
  }
  return parseBlockMeta(json);
}

/** The last entry that begins at the tile or before it. */
function lastUpTo(entries: readonly DirectoryEntry[], tileId: number): DirectoryEntry | undefined {
  let low = 0;
  let high = entries.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((entries[middle]?.tileId ?? 0) <= tileId) low = middle + 1;
    else high = middle;
  }
  return entries[low - 1];
}

/** The payloads of the tile that fills the bytes from `start` up to `end`, by the index of their source. */
export function readEnvelope(bytes: Uint8Array, start: number, end: number): Map<number, Span> {
  if (end - start < 5 || ENVELOPE_MAGIC.some((byte, i) => bytes[start + i] !== byte)) {
    throw new BlockCorrupt("not an envelope");
  }
  if (bytes[start + 3] !== ENVELOPE_VERSION) throw new BlockCorrupt(`envelope version ${bytes[start + 3]}`);
  const cursor: ByteCursor = { bytes, end, at: start + 4 };
  const table: [index: number, length: number][] = [];
  for (let left = readSize(cursor); left > 0; left -= 1) table.push([readSize(cursor), readSize(cursor)]);
  const spans = new Map<number, Span>();
  let at = cursor.at;
  for (const [index, length] of table) {
    if (at + length > end || spans.has(index)) throw new BlockCorrupt("envelope table");
    spans.set(index, [at, at + length]);
    at += length;
  }
  if (at !== end) throw new BlockCorrupt("envelope length");
  return spans;
}

/** The entries of the directory that fills the bytes from `start` up to `end`, in the order of their tiles. */
export function readDirectory(bytes: Uint8Array, start: number, end: number): DirectoryEntry[] {
  const cursor: ByteCursor = { bytes, end, at: start };
  const count = readSize(cursor);
  // Four numbers an entry, each a byte at least.
  if (count * 4 > end - cursor.at) throw new BlockCorrupt("directory length");
  const column = () => Array.from({ length: count }, () => readSize(cursor));
  const [deltas, runs, lengths, offsets] = [column(), column(), column(), column()];
  if (cursor.at !== end) throw new BlockCorrupt("directory length");
  let tileId = 0;
  let next = 0;
  return deltas.map((delta, i) => {
    tileId += delta;
    const given = offsets[i] ?? 0;
    const offset = given === 0 && i > 0 ? next : given - 1;
    const length = lengths[i] ?? 0;
    next = offset + length;
    return { tileId, offset, length, runLength: runs[i] ?? 0 };
  });
}
