// Land and water as tiles: an index that tells whole areas apart, and quadtrees of the areas with a shore.

import { parseB64url } from "../../bytes.ts";
import { isRecord, type JsonRecord, parseJson } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";

export const WATER = 0;
export const LAND = 1;
/** Not held, or undetermined. */
export const UNKNOWN = 2;
/** A shore runs through: there is a detail tile, or a node has children. */
export const SPLIT = 3;

export const INDEX_Z = 6;
export const DETAIL_Z = 11;
/** Levels of a detail tile's quadtree, and its cells to a side. */
export const DEPTH = 11;
export const SIDE = 2 ** DEPTH;
/** Detail tiles to a side of an index tile. */
export const CHILDREN = 2 ** (DETAIL_Z - INDEX_Z);
const CODE_BYTES = (CHILDREN * CHILDREN) / 4;

export interface LandIndex {
  readonly x: number;
  readonly y: number;
  /** The release it was made for; empty when it does not say. */
  readonly release: string;
  /** One for each detail tile, row by row. */
  readonly codes: Uint8Array;
  /** Of the detail tiles that exist, by the place of their code. */
  readonly hashes: ReadonlyMap<number, string>;
}

export interface LandTileDetail {
  readonly x: number;
  readonly y: number;
  /** How far its shore may be off. */
  readonly errM: number;
  /** The quadtree's codes, four a byte, level by level from the whole tile. */
  readonly bytes: Uint8Array;
  /** How many split nodes stand before each 64th node. */
  readonly rank: Uint32Array;
}

/** A node's two bits; the first node has the byte's highest. */
export function codeAt(bytes: Uint8Array, i: number): number {
  return ((bytes[i >> 2] as number) >> (6 - 2 * (i & 3))) & 3;
}

/** Where the code of a detail tile stands in its index tile. */
export function childIndex(x: number, y: number): number {
  return (y & (CHILDREN - 1)) * CHILDREN + (x & (CHILDREN - 1));
}

function isTile({ v, z, x, y }: JsonRecord, zoom: number, column: number, row: number): boolean {
  return v === 1 && z === zoom && x === column && y === row;
}

/** Nothing for a text that is not this tile. */
export function parseIndex(text: string, x: number, y: number): LandIndex | undefined {
  const json = parseJson(text);
  if (!isRecord(json) || !isTile(json, INDEX_Z, x, y) || !isRecord(json.tiles)) return undefined;
  const cells = parseB64url(json.cells);
  if (cells?.length !== CODE_BYTES) return undefined;
  const codes = new Uint8Array(CHILDREN * CHILDREN);
  const hashes = new Map<number, string>();
  for (let i = 0; i < codes.length; i += 1) {
    const code = codeAt(cells, i);
    const hash = code === SPLIT ? json.tiles[`${i}`] : undefined;
    const found = typeof hash === "string" && /^[0-9a-f]{12}$/.test(hash);
    if (found) hashes.set(i, hash);
    codes[i] = code === SPLIT && !found ? UNKNOWN : code;
  }
  return { x, y, release: typeof json.release === "string" ? json.release : "", codes, hashes };
}

/** Split nodes in a byte of four codes. */
const SPLITS = Uint8Array.from({ length: 256 }, (_, byte) =>
  [0, 2, 4, 6].reduce((count, shift) => count + (((byte >> shift) & 3) === SPLIT ? 1 : 0), 0),
);

/** Nothing for a text that is not this tile, or whose tree lacks nodes. */
export function parseDetail(text: string, x: number, y: number): LandTileDetail | undefined {
  const end = text.indexOf("\n");
  const head = end < 0 ? undefined : parseJson(text.slice(0, end));
  if (!isRecord(head) || !isTile(head, DETAIL_Z, x, y) || head.d !== DEPTH || !isFiniteNumber(head.err)) {
    return undefined;
  }
  const bytes = parseB64url(text.slice(end + 1).trim());
  if (!bytes) return undefined;
  const rank = new Uint32Array(Math.ceil(bytes.length / 16));
  let splits = 0;
  for (let i = 0; i < bytes.length; i += 1) {
    if (i % 16 === 0) rank[i / 16] = splits;
    splits += SPLITS[bytes[i] as number] as number;
  }
  return 1 + 4 * splits > 4 * bytes.length ? undefined : { x, y, errM: head.err, bytes, rank };
}

/** How many split nodes stand before a node: its own children follow theirs. */
export function splitsBefore({ bytes, rank }: LandTileDetail, node: number): number {
  let count = rank[node >> 6] as number;
  const byte = node >> 2;
  for (let i = (node >> 6) << 4; i < byte; i += 1) count += SPLITS[bytes[i] as number] as number;
  for (let i = byte << 2; i < node; i += 1) if (codeAt(bytes, i) === SPLIT) count += 1;
  return count;
}
