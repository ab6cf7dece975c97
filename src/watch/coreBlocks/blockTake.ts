// Verifies a fetched file against the release, and stores a block, in pieces of work that a step can afford.

import { b64url, fromB64url, hex, utf8, utf8Length } from "../../bytes.ts";
import { sha256Parts } from "../../crypto.ts";
import { decodeBlock, type OpenBlock, type TilePayload } from "../../data/blocks/blockFile.ts";
import type { BlockEntry } from "../../data/blocks/indexFile.ts";
import type { FileRef } from "../../data/blocks/releaseManifest.ts";
import type { TileKey } from "../../data/blocks/tileKey.ts";
import { MISSING_TILE, type TileText, tileName } from "./blockUse.ts";
import type { TileTexts } from "./heldBlocks.ts";
import { sealed, sealText, type UseStore } from "./useStore.ts";

/** Bytes or characters hashed in one piece of work. */
const PART = 16_384;
/** What a write to the store counts for, in bytes of work. */
const PUT_COST = 8_192;
/** No block comes near it; a wrong one must not keep the core busy for hours. */
const MAX_TILES = 262_144;
const HASH_LINE_CHARS = 65;

/** Work in pieces. Each `yield` says what the piece before it cost, in bytes. */
export type Work<Result> = Generator<number, Result>;

export function workThrough<Result>(work: Work<Result>): Result {
  for (;;) {
    const piece = work.next();
    if (piece.done) return piece.value;
  }
}

/** How many bytes a base64url text stands for, -1 for a length that no text has. */
export function bytesIn(bin: string): number {
  let { length } = bin;
  while (bin[length - 1] === "=") length -= 1;
  return length % 4 === 1 ? -1 : Math.floor((length * 3) / 4);
}

export const wrongSize = (count: number, size: number): string => `${count} bytes, not ${size}`;

/** The file's bytes, once their length and hash are the release's. */
export function* verifyFile(bin: string, { size, sha256: hash }: FileRef): Work<Uint8Array> {
  const bytes = yield* decode(bin);
  if (bytes.length !== size) throw new Error(wrongSize(bytes.length, size));
  const sha = sha256Parts();
  for (let at = 0; at < size; at += PART) {
    const part = bytes.subarray(at, at + PART);
    sha.update(part);
    yield part.length;
  }
  if (!hex(sha.digest()).startsWith(hash)) throw new Error("its SHA-256 is not the release's");
  return bytes;
}

function* decode(bin: string): Work<Uint8Array> {
  const bytes = new Uint8Array(Math.max(0, bytesIn(bin)));
  for (let at = 0; at < bin.length; at += 4 * PART) {
    const part = bin.slice(at, at + 4 * PART);
    try {
      bytes.set(fromB64url(part), (at / 4) * 3);
    } catch {
      throw new Error("not base64url");
    }
    yield part.length / 4;
  }
  return bytes;
}

// Blocks

export interface TakenBlock {
  /** Its kept size in characters. */
  readonly n: number;
  readonly s: readonly string[];
  /** Coded uses: the names of its tiles. */
  readonly k?: readonly string[];
  /** Its tiles' texts: of a coded use only when the store refused them. */
  readonly texts?: TileTexts;
  /** The store refused it, at this size in bytes. */
  readonly refusedBytes?: number;
}

interface NamedTile {
  readonly name: string;
  readonly source: string;
  readonly tile: TilePayload | "missing";
}

export function* storeBlock(store: UseStore, entry: BlockEntry, bin: string): Work<TakenBlock> {
  const bytes = yield* verifyFile(bin, entry);
  const { use } = store;
  const s = use.sources === "*" ? entry.sources : entry.sources.filter((source) => use.sources.includes(source));
  const tiles = namedTiles(openedBlock(bytes, entry), s);
  const stored = use.coded ? yield* storeCoded(store, entry.id, tiles) : storeTexts(store, use.text, entry.id, tiles);
  return { s, ...stored };
}

/** The block in a file, once it says itself that it is the one the release names. */
function openedBlock(bytes: Uint8Array, { id, tile, band }: BlockEntry): OpenBlock {
  const block = decodeBlock(bytes);
  const { tile: ownTile, zooms } = block.meta;
  if (ownTile.join() !== tile.join() || zooms.join() !== band.join()) {
    const own = `${ownTile.join("/")} z${zooms.join("-")}`;
    throw new Error(`block ${id.slice(0, 16)}: its own meta (${own}) is not the release's`);
  }
  return block;
}

/** Source by source, from coarse to fine, column by column. */
function namedTiles(block: OpenBlock, sources: readonly string[]): NamedTile[] {
  const found: NamedTile[] = [];
  let looked = 0;
  for (const { source, z, x, y } of places(block, sources)) {
    looked += 1;
    if (looked > MAX_TILES) throw new Error("more tiles than a block has");
    const tile = block.payload(source, z, x, y);
    if (tile !== undefined && tile !== "absent") found.push({ name: tileName({ source, z, x, y }), source, tile });
  }
  return found;
}

function* places({ meta }: OpenBlock, sources: readonly string[]): Generator<TileKey> {
  const [extent, left, top] = meta.tile;
  for (const { key: source, zooms } of meta.sources) {
    if (!sources.includes(source)) continue;
    for (let z = Math.max(zooms[0], extent); z <= zooms[1]; z += 1) {
      const side = 2 ** (z - extent);
      for (let x = left * side; x < (left + 1) * side; x += 1) {
        for (let y = top * side; y < (top + 1) * side; y += 1) yield { source, z, x, y };
      }
    }
  }
}

type Stored = Omit<TakenBlock, "s">;

/** The tiles that hold something, as one value. */
function storeTexts(store: UseStore, text: TileText, id: string, tiles: readonly NamedTile[]): Stored {
  const texts = new Map<string, string>();
  for (const { name, source, tile } of tiles) {
    if (tile !== "missing") texts.set(name, text(tile.bytes, source, tile.type));
  }
  const json = JSON.stringify(Object.fromEntries(texts));
  const value = sealText(json);
  const isKept = store.put(store.keys.block(id), value);
  return { n: value.length, texts, ...(!isKept && { refusedBytes: HASH_LINE_CHARS + utf8Length(json) }) };
}

const codedText = (tile: TilePayload | "missing"): string =>
  tile === "missing" ? MISSING_TILE : `${tile.codec.charAt(0)}${b64url(tile.bytes)}`;

/** Each tile is a value of its own. One that the store refuses takes the others with it. */
function* storeCoded(store: UseStore, id: string, tiles: readonly NamedTile[]): Work<Stored> {
  yield PUT_COST;
  // As long as the tiles would be as one value: hash, line, braces, and a quoted name and text for each.
  let n = HASH_LINE_CHARS + 2 + Math.max(0, tiles.length - 1);
  for (const [i, { name, tile }] of tiles.entries()) {
    const text = codedText(tile);
    n += name.length + text.length + 5;
    yield text.length / 8;
    const sha = sha256Parts();
    for (let at = 0; at < text.length; at += PART) {
      const part = text.slice(at, at + PART);
      sha.update(utf8(part));
      yield part.length;
    }
    if (!store.put(store.keys.codedTile(id, i), sealed(hex(sha.digest()), text))) return refused(store, id, tiles);
    yield PUT_COST;
  }
  return { n, k: tiles.map(({ name }) => name) };
}

function refused(store: UseStore, id: string, tiles: readonly NamedTile[]): Stored {
  for (let i = 0; i < tiles.length; i += 1) store.delete(store.keys.codedTile(id, i));
  const texts = new Map(tiles.map(({ name, tile }) => [name, codedText(tile)]));
  const n = HASH_LINE_CHARS + JSON.stringify(Object.fromEntries(texts)).length;
  return { n, texts, refusedBytes: n };
}
