// Documents, texts and tiles out of blocks: fetched when needed, or only what is on the device.
import type { EntryAnswer } from "../../src/data/blocks/answers.ts";
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { decodeBlock, type OpenBlock } from "../../src/data/blocks/blockFile.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import type { BlockEntry } from "../../src/data/blocks/indexFile.ts";
import type { FileRef, IndexFile } from "../../src/data/blocks/releaseManifest.ts";
import type { TileKey } from "../../src/data/blocks/tileKey.ts";
import { whenMemoryShort } from "../../src/data/tiles/memoryShort.ts";
import { TileLru } from "../../src/data/tiles/tileLru.ts";
import { type BlockClient, blockClient, OutOfStorage } from "./blockClient.ts";
import { isFile } from "./fileCheck.ts";
import { type HeldRelease, parseJsonBytes, readIndexBytes } from "./heldRelease.ts";

/** A tile as it is coded. */
export interface BlockTile {
  readonly codec: string;
  readonly type: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** The block that it was read from. */
  readonly block: string;
}

/** Blocks kept open, so that a view's tiles do not each read and check their block's file. */
const OPEN_BYTES = 12 * 2 ** 20;

interface Opened {
  readonly block: OpenBlock;
  readonly size: number;
}

/** What one client has read, and is reading now. */
class ReadBlocks {
  readonly opened = new TileLru<Opened>(({ size }) => size);
  readonly #running = new Map<string, Promise<unknown>>();

  constructor() {
    whenMemoryShort(() => this.opened.clear(), true);
  }

  /** Work on one file that several readers wait for is done once. */
  async once<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
    const running = this.#running.get(id);
    if (running) return running as Promise<Result>;
    const started = work().finally(() => this.#running.delete(id));
    this.#running.set(id, started);
    return started;
  }
}

const readBlocks = new WeakMap<BlockClient, ReadBlocks>();

function readOf(client: BlockClient): ReadBlocks {
  const known = readBlocks.get(client) ?? new ReadBlocks();
  readBlocks.set(client, known);
  return known;
}

/** How a file is read: fetched in a class, or only if it is held. */
interface Reading {
  readonly client: BlockClient;
  readonly cls?: ReadClass;
  readonly signal?: AbortSignal | undefined;
}

// Files

/** Runs `use` on the bytes of a file, once for all who ask. Nothing when only held files count and it is not held. */
async function readFile<Result>(
  { client, cls, signal }: Reading,
  file: FileRef & { readonly id: string },
  use: (bytes: Uint8Array<ArrayBuffer>) => Result,
): Promise<Result | undefined> {
  for (let isRetry = false; ; isRetry = true) {
    if (!client.has(file.id)) {
      if (cls === undefined) return undefined;
      await client.want(file.id, cls, signal);
    }
    const read = await readOf(client).once(file.id, async () => {
      const bytes = await client.read(file.id);
      if (bytes && (await isFile(bytes, file))) return { result: use(bytes) };
      if (bytes) client.corrupt(file.id);
      return undefined;
    });
    signal?.throwIfAborted();
    if (read) return read.result;
    if (isRetry) throw new FetchFailed("corrupt", `block ${file.id}: damaged on this device`);
  }
}

/** Answers whether the index knows now what the file says. */
async function readIndexFile(reading: Reading, { manifest, index }: HeldRelease, file: IndexFile): Promise<boolean> {
  const read = await readFile(reading, file, (bytes) => {
    index.addFile(file, readIndexBytes(bytes, manifest, file));
    return true;
  });
  // Another release may have shared the read of the same file.
  if (read && !index.isRead(file)) return readIndexFile(reading, { manifest, index }, file);
  return read === true;
}

async function openBlock(reading: Reading, entry: BlockEntry): Promise<OpenBlock | undefined> {
  const { opened } = readOf(reading.client);
  const known = opened.touch(entry.id);
  if (known) return known.block;
  return readFile(reading, entry, (bytes) => {
    const block = decodeBlock(bytes);
    opened.set(entry.id, { block, size: bytes.length });
    opened.trim(OPEN_BYTES);
    return block;
  });
}

/** A tile of a whole block does not decode: the block is fetched anew at the next read. */
export function dropDamaged(block: string, client = blockClient()): void {
  readOf(client).opened.delete(block);
  client.corrupt(block);
}

// Where a tile lies

/** Reads index files until the block of a tile is known. "not yet": one of them is not held. */
async function locate(reading: Reading, release: HeldRelease, key: TileKey): Promise<EntryAnswer> {
  for (;;) {
    const entry = release.index.blockFor(key);
    if (entry !== "not yet") return entry;
    const files = release.index.filesFor(key);
    const read = await Promise.all(files.map((file) => readIndexFile(reading, release, file)));
    if (!read.every(Boolean)) return "not yet";
  }
}

/** The block of the followed release that holds a tile, reading index files as needed. */
export async function findBlock(
  key: TileKey,
  cls: ReadClass,
  signal?: AbortSignal,
  client = blockClient(),
): Promise<EntryAnswer> {
  return locate({ client, cls, signal }, await client.release(signal), key);
}

/** The same as far as index files were read. */
export function blockOf(key: TileKey, client = blockClient()): EntryAnswer {
  return client.known[0]?.index.blockFor(key) ?? "not yet";
}

/** The same as far as index files on the device tell. */
export async function heldBlockOf(key: TileKey, client = blockClient()): Promise<EntryAnswer> {
  const [current] = client.known;
  return current ? locate({ client }, current, key).catch(() => "not yet" as const) : "not yet";
}

/** Index files, not read yet, that would tell. */
export function indexFilesOf(key: TileKey, client = blockClient()): readonly string[] {
  return (client.known[0]?.index.filesFor(key) ?? []).map(({ id }) => id);
}

// Tiles

type TileFound = BlockTile | "absent" | "missing" | undefined;

/** Nothing when only held blocks count and the tile's is not held. */
async function tileIn(reading: Reading, release: HeldRelease, key: TileKey): Promise<TileFound> {
  const entry = await locate(reading, release, key);
  if (entry === "not yet") return undefined;
  if (entry === "none") return "absent";
  const block = await openBlock(reading, entry);
  if (!block) return undefined;
  const tile = block.payload(key.source, key.z, key.x, key.y) ?? "absent";
  return typeof tile === "string" ? tile : { ...tile, block: entry.id };
}

async function olderTile(client: BlockClient, key: TileKey): Promise<TileFound> {
  for (const release of client.known.slice(1)) {
    const tile = await tileIn({ client }, release, key).catch(() => undefined);
    if (typeof tile === "object") return tile;
  }
  return undefined;
}

const hasReason = (error: unknown): boolean => error instanceof Error && "reason" in error;

/**
 * The tile, or "absent". While the followed release's block cannot be had, an older release's tile on the device stands
 * in: `pieceIsCurrent` tells.
 */
export async function readTile(
  key: TileKey,
  cls: ReadClass,
  signal?: AbortSignal,
  client = blockClient(),
): Promise<BlockTile | "absent"> {
  const release = await client.release(signal);
  let tile: TileFound;
  try {
    tile = await tileIn({ client, cls, signal }, release, key);
  } catch (error) {
    // A cancelled read has no reason of a transfer.
    const older = hasReason(error) && !signal?.aborted ? await olderTile(client, key) : undefined;
    if (typeof older !== "object") throw transferFailure(error);
    return older;
  }
  if (typeof tile === "object" || tile === "absent") return tile;
  const { source, z, x, y } = key;
  throw new FetchFailed("missing", `${source} ${z}/${x}/${y}: published as there, and it is not`);
}

/** Damaged or newer blocks have errors of their own, which readers know by the same reasons. */
function transferFailure(error: unknown): unknown {
  if (!(error instanceof Error) || error instanceof FetchFailed || error instanceof OutOfStorage) return error;
  const reason: unknown = Reflect.get(error, "reason");
  return reason === "corrupt" || reason === "update" ? new FetchFailed(reason, error.message) : error;
}

/** Never fetches. Nothing when no block on the device tells. */
export async function heldTile(key: TileKey, client = blockClient()): Promise<TileFound> {
  const [current] = client.known;
  const tile = current && (await tileIn({ client }, current, key).catch(() => undefined));
  return tile ?? olderTile(client, key);
}

/** Whether it was read from the followed release: only such a piece may be kept for it. */
export function pieceIsCurrent({ block }: { readonly block?: string }, client = blockClient()): boolean {
  return block === undefined || client.known[0]?.index.fetchable(block) !== undefined;
}

export interface TextTile {
  readonly text?: string;
  /** False when it was served from an older release. */
  readonly current: boolean;
}

export async function readText(
  key: TileKey,
  cls: ReadClass,
  signal?: AbortSignal,
  client = blockClient(),
): Promise<TextTile> {
  const tile = await readTile(key, cls, signal, client);
  if (tile === "absent") return { current: true };
  return { text: new TextDecoder().decode(tile.bytes), current: pieceIsCurrent(tile, client) };
}

// Documents

async function docIn(reading: Reading, { manifest }: HeldRelease, path: string): Promise<unknown> {
  const doc = manifest.docRefs[path];
  return doc && readFile(reading, doc, (bytes) => parseJsonBytes(bytes, `document ${path}`));
}

/** The parsed document; nothing when the release has none under this path. */
export async function readReleaseDoc(
  path: string,
  cls: ReadClass,
  signal?: AbortSignal,
  client = blockClient(),
): Promise<unknown> {
  const release = await client.release(signal);
  try {
    return await docIn({ client, cls, signal }, release, path);
  } catch (error) {
    if (!hasReason(error) || signal?.aborted) throw error;
    for (const older of client.known.slice(1)) {
      const doc = await docIn({ client }, older, path).catch(() => undefined);
      if (doc !== undefined) return doc;
    }
    throw error;
  }
}

/** Waits until there is one. */
export async function releaseToRead(signal?: AbortSignal, client = blockClient()): Promise<string> {
  return (await client.release(signal)).manifest.version;
}

export function followedReleaseId(client = blockClient()): string | undefined {
  return client.known[0]?.manifest.version;
}
