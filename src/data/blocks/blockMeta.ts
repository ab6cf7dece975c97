// The metadata of a block file: its area, its zooms and the sources in it.
import { isRecord } from "../../json.ts";
import { BlockCorrupt } from "./blockErrors.ts";
import { isTilePlace, type TilePlace } from "./tileKey.ts";

export const BLOCK_FORMAT = "quillomarn-block";
export const BLOCK_VERSION = 1;
/**
 * One list serves the type and the check at run time. Tiles of these kinds are handed out as
 * stored, without decoding.
 */
export const BYTE_KINDS = ["fbin", "json", "txt", "webp", "png", "bin"] as const;
export type ByteKind = (typeof BYTE_KINDS)[number];

export type Zooms = readonly [min: number, max: number];

export interface BlockSource {
  readonly key: string;
  readonly zooms: Zooms;
  readonly codec: string;
  readonly type: string;
  /** This build does not read its codec and type. */
  readonly unsupported?: true;
}

export interface BlockMeta {
  readonly cadence: string;
  readonly subject: string;
  readonly tile: TilePlace;
  readonly zooms: Zooms;
  /** In the order in which the tiles count them. */
  readonly sources: readonly BlockSource[];
}

export function isByteKind(type: string): type is ByteKind {
  return (BYTE_KINDS as readonly string[]).includes(type);
}

/** Two whole numbers from 0 to 30, the first at most the second. */
export function isZooms(value: unknown): value is Zooms {
  // The length is checked first, so that a list of three is not taken for its first two numbers.
  if (!Array.isArray(value) || value.length !== 2) return false;
  const [min, max]: unknown[] = value;
  return (
    Number.isInteger(min) &&
    Number.isInteger(max) &&
    Number(min) >= 0 &&
    Number(min) <= Number(max) &&
    Number(max) <= 30
  );
}

const isWord = (value: unknown): value is string => typeof value === "string" && value !== "";

/**
 * A pair outside these is no error of the metadata. The source is only marked, and opening the
 * block still works; asking for a tile of that source throws `BlockUnsupported`.
 */
function readable(codec: string, type: string): boolean {
  return codec === "bytes" ? isByteKind(type) : (codec === "terrain" || codec === "u32") && type === "rgba";
}

function bad(what: string): BlockCorrupt {
  return new BlockCorrupt(`meta: ${what}`);
}

export function parseBlockMeta(json: unknown): BlockMeta {
  if (!isRecord(json) || json.format !== BLOCK_FORMAT) throw bad("format");
  const { v, cadence, subject, tile, zooms, sources } = json;
  if (v !== BLOCK_VERSION) throw bad(`version ${v}`);
  if (!isWord(cadence)) throw bad("cadence");
  if (!isWord(subject)) throw bad("subject");
  if (!isTilePlace(tile)) throw bad("tile");
  // A block holds nothing coarser than its own area: with a tile at zoom 5, zooms 4 to 8 are
  // refused.
  if (!isZooms(zooms) || zooms[0] < tile[0]) throw bad("zooms");
  if (!Array.isArray(sources)) throw bad("sources");
  // Shared by the calls of `parseSource`, so that each sees the keys before it.
  const keys = new Set<string>();
  // Sources keep their order and none is dropped, not even an unsupported one, because tiles name
  // a source by its index here.
  return {
    cadence,
    subject,
    tile,
    zooms,
    sources: sources.map((source: unknown) => parseSource(source, zooms, keys)),
  };
}

function parseSource(source: unknown, within: Zooms, keys: Set<string>): BlockSource {
  // Lookup goes by key, so a second source of the same key would hide the first.
  if (!isRecord(source) || !isWord(source.key) || keys.has(source.key)) throw bad("source key");
  const { key, zooms, codec, type } = source;
  keys.add(key);
  // The source may cover fewer zooms than the block, but none beyond them.
  if (!isZooms(zooms) || zooms[0] < within[0] || zooms[1] > within[1]) throw bad(`source ${key} zooms`);
  if (typeof codec !== "string" || typeof type !== "string") throw bad(`source ${key} codec`);
  return { key, zooms, codec, type, ...(readable(codec, type) ? {} : { unsupported: true }) };
}
