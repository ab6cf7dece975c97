// The page's one memo of depth and relief tiles: bodies as they were published, and pixels where they were decoded.

import { classRank, type ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { tileKeyOf } from "../../src/data/blocks/tileKey.ts";
import { whenMemoryShort } from "../../src/data/tiles/memoryShort.ts";
import { TileLru } from "../../src/data/tiles/tileLru.ts";
import { archiveChain, bodyOf, fetchChain, heldArchiveTile } from "../../storage/blocks/archiveWalk.ts";
import { dropDamaged, heldBlockOf, heldTile } from "../../storage/blocks/blockReads.ts";
import { type SharedReads, sharedRead } from "../../storage/blocks/sharedRead.ts";
import { Listeners } from "../../storage/listeners.ts";
import { FailedReads } from "./failedReads.ts";
import { ABSENT, type Absent, type TileBody, type TilePixels } from "./portMessages.ts";
import { ReleaseFollow } from "./releaseFollow.ts";
import { BodyDecoder, fetchTileBody, isRelief, type TileDecoder, type TileSources } from "./tileBodies.ts";

/** The pixels of 192 tiles, and some thousand bodies. */
const PIXEL_BYTES = 48 * 2 ** 20;
const BODY_BYTES = 32 * 2 ** 20;

const lengthOf = (body: TileBody | Absent): number =>
  body === ABSENT ? 0 : (body.rgba ?? body.png ?? body.bytes).length;

export class BathyTileMemo {
  /** A tile came in. */
  readonly landed = new Listeners<string>();
  /** A tile of an older release was dropped: the followed release's can be read. */
  readonly replaced = new Listeners<string>();
  readonly failures = new FailedReads();

  private readonly sources: TileSources;
  private readonly decoder: BodyDecoder;
  private readonly follow: ReleaseFollow;
  private readonly pixels = new TileLru<TilePixels | Absent>();
  private readonly bodies = new TileLru<TileBody | Absent>(lengthOf);
  /** Of pixels that were read further up: by how many zooms. */
  private readonly walkedUp = new WeakMap<object, number>();
  private readonly pixelReads: SharedReads<TilePixels | Absent> = new Map();
  private readonly bodyReads: SharedReads<TileBody | Absent> = new Map();
  /** Of the fetches that run: the most urgent class asked for. */
  private readonly classes = new Map<string, ReadClass>();
  private readonly footprints = new Map<string, readonly string[]>();
  /** Blocks that were fetched anew because a tile in them does not decode: once is enough. */
  private readonly damaged = new Set<string>();
  private hits = 0;
  private fetches = 0;

  constructor(sources: TileSources, decode?: TileDecoder) {
    this.sources = sources;
    this.decoder = new BodyDecoder(decode);
    this.follow = new ReleaseFollow(sources, (url) => {
      this.drop(url);
      this.replaced.tell(url);
    });
    // Addresses do not name their release.
    sources.blocks.adopted.add(() => this.clear((url) => !isRelief(sources, url)));
    sources.blocks.reachable.add(() => this.failures.clear());
    whenMemoryShort(() => this.clear());
  }

  // Reading

  /** Null for a tile that the release does not have, which throws "missing" unless `absentOk`. */
  async readTilePixels(
    url: string,
    signal?: AbortSignal,
    absentOk = false,
    cls: ReadClass = "view",
  ): Promise<TilePixels | null> {
    this.follow.follow(url, cls);
    const held = this.pixels.touch(url) ?? (this.bodies.get(url) === ABSENT ? ABSENT : undefined);
    if (held && (held !== ABSENT || absentOk)) {
      this.hits += 1;
      return held === ABSENT ? null : held;
    }
    if (!absentOk && !this.bodies.has(url)) this.failures.refuse(url);
    this.hurry(url, cls);
    const pixels = await sharedRead(this.pixelReads, url, (stop) => this.readPixels(url, cls, stop), signal);
    return present(url, pixels, absentOk);
  }

  /** By how many zooms the tile is coarser that stands in for the one that was read. */
  coarserBy(pixels: object): number {
    return this.walkedUp.get(pixels) ?? 0;
  }

  /** The same as it was published, or its pixels where it was decoded already. */
  async readTileBody(
    url: string,
    signal?: AbortSignal,
    absentOk = false,
    cls: ReadClass = "view",
  ): Promise<TileBody | null> {
    const held = this.peekTile(url, cls);
    if (held && (held !== ABSENT || absentOk)) return held === ABSENT ? null : held;
    if (!absentOk) this.failures.refuse(url);
    this.hurry(url, cls);
    const body = await sharedRead(this.bodyReads, url, (stop) => this.fetch(url, cls, stop), signal);
    return present(url, body, absentOk);
  }

  /** What the memo has. It never reads, but with a class it sees to it that a tile of an older release is replaced. */
  peekTile(url: string, cls?: ReadClass): TileBody | Absent | undefined {
    if (cls) this.follow.follow(url, cls);
    const pixels = this.pixels.touch(url);
    return typeof pixels === "object" ? { rgba: pixels } : (pixels ?? this.bodies.touch(url));
  }

  /** From the memo or from blocks on the device, of any release. It never fetches. */
  async heldTileBody(url: string): Promise<TileBody | Absent | undefined> {
    const known = this.peekTile(url);
    if (known || isRelief(this.sources, url)) return known;
    const body = await this.heldOnDevice(url);
    if (body === undefined) return undefined;
    if (body !== ABSENT && this.isOlderBody(body)) return body;
    this.store(url, body);
    return body;
  }

  private async heldOnDevice(url: string): Promise<TileBody | Absent | undefined> {
    const { blocks, root } = this.sources;
    if (archiveChain(url, root).length > 0) {
      const body = await heldArchiveTile(url, blocks, root);
      return body === null ? ABSENT : body;
    }
    const key = tileKeyOf(url, root);
    const tile = key && (await heldTile(key, blocks));
    if (tile === "missing") return undefined;
    return typeof tile === "object" ? bodyOf(tile) : tile;
  }

  private async readPixels(url: string, cls: ReadClass, stop: AbortSignal): Promise<TilePixels | Absent> {
    const held = this.bodies.touch(url);
    const body =
      held && held !== ABSENT
        ? held
        : await sharedRead(this.bodyReads, url, (stopFetch) => this.fetch(url, cls, stopFetch), stop);
    if (body === ABSENT) return body;
    try {
      const pixels = await this.decoder.pixels(body);
      if (body.up) this.walkedUp.set(pixels, body.up.k);
      // It may have been replaced meanwhile.
      if (this.bodies.get(url) === body) {
        this.pixels.set(url, pixels);
        this.pixels.trim(PIXEL_BYTES);
      }
      return pixels;
    } catch (error) {
      this.corrupt(url);
      this.failures.note(url, error);
      throw error;
    }
  }

  private async fetch(url: string, cls: ReadClass, stop: AbortSignal): Promise<TileBody | Absent> {
    this.classes.set(url, cls);
    this.fetches += 1;
    try {
      const body = await fetchTileBody(this.sources, url, cls, stop);
      this.store(url, body);
      this.failures.forget(url);
      this.landed.tell(url);
      return body;
    } catch (error) {
      if (!stop.aborted) this.failures.note(url, error);
      throw error;
    } finally {
      this.classes.delete(url);
    }
  }

  /** Makes a fetch that runs as urgent as its most urgent reader. */
  private hurry(url: string, cls: ReadClass): void {
    const running = this.classes.get(url);
    const stop = this.bodyReads.get(url)?.stop.signal;
    if (!running || !stop || classRank(cls) >= classRank(running)) return;
    this.classes.set(url, cls);
    const key = tileKeyOf(url, this.sources.root);
    if (key) fetchChain([key], cls, stop, this.sources.blocks).catch(() => undefined);
  }

  private store(url: string, body: TileBody | Absent): void {
    this.follow.note(url, body);
    this.pixels.delete(url);
    this.bodies.set(url, body);
    this.bodies.trim(BODY_BYTES);
  }

  // Releases and damage

  /** Whether what was given for this address came from an older release. */
  isOlder(url: string): boolean {
    return this.follow.isOlder(url);
  }

  isOlderBody({ block }: TileBody): boolean {
    return block !== undefined && !this.sources.blocks.known[0]?.index.fetchable(block);
  }

  /** The body that was given does not decode. */
  corrupt(url: string): void {
    const body = this.bodies.get(url);
    const block = typeof body === "object" ? body.block : undefined;
    this.drop(url);
    this.follow.forget(url);
    if (block === undefined || this.damaged.has(block)) return;
    this.damaged.add(block);
    dropDamaged(block, this.sources.blocks);
  }

  // Who needs what

  /** The tiles that a reader is about to read. Those of a view are let go of last. */
  noteFootprint(reader: string, urls: readonly string[] | null, ahead = false): void {
    if (ahead) return;
    if (urls) this.footprints.set(reader, urls);
    else this.footprints.delete(reader);
    const needed = new Set([...this.footprints.values()].flat());
    this.pixels.pin(needed);
    this.bodies.pin(needed);
  }

  /** Whether reading the tile needs a download. */
  async waits(url: string): Promise<boolean> {
    if (this.pixels.has(url) || this.bodies.has(url)) return false;
    const { blocks, root } = this.sources;
    const chain = archiveChain(url, root);
    const key = tileKeyOf(url, root);
    for (const at of chain.length > 0 ? chain : key ? [key] : []) {
      const entry = await heldBlockOf(at, blocks);
      if (entry !== "none") return entry === "not yet" || !blocks.has(entry.id);
    }
    return isRelief(this.sources, url);
  }

  clear(which: (url: string) => boolean = () => true): void {
    for (const store of [this.pixels, this.bodies]) {
      for (const url of [...store.keys()]) if (which(url)) store.delete(url);
    }
  }

  private drop(url: string): void {
    this.pixels.delete(url);
    this.bodies.delete(url);
  }

  stats(): Readonly<Record<string, number>> {
    return {
      pixels: this.pixels.size,
      pixelBytes: this.pixels.bytes,
      bodies: this.bodies.size,
      bodyBytes: this.bodies.bytes,
      reading: this.bodyReads.size,
      failed: this.failures.size,
      hits: this.hits,
      fetches: this.fetches,
    };
  }
}

function present<Value>(url: string, value: Value | Absent, absentOk: boolean): Exclude<Value, Absent> | null {
  if (value !== ABSENT) return value as Exclude<Value, Absent>;
  if (absentOk) return null;
  throw new FetchFailed("missing", `${url}: not in the release`);
}
