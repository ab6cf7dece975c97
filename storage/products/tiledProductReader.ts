// Reads the features of a tiled product over an area. What could not be read is told, and the rest is given.
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import type { TileKey } from "../../src/data/blocks/tileKey.ts";
import {
  countReason,
  failureLine,
  indexFailureLine,
  type ReasonCounts,
  reasonOf,
  reasonsOf,
} from "../../src/data/failureWords.ts";
import { decodeTile } from "../../src/data/features/productTile.ts";
import { whenMemoryShort } from "../../src/data/tiles/memoryShort.ts";
import { coverRange } from "../../src/data/tiles/tileGrid.ts";
import { TileLru } from "../../src/data/tiles/tileLru.ts";
import { type Bbox, mercY } from "../../src/geo.ts";
import { type BlockClient, blockClient } from "../blocks/blockClient.ts";
import { pieceIsCurrent, readTile } from "../blocks/blockReads.ts";
import { type CostRead, cheaperCuts } from "./downloadCost.ts";
import { type Cover, coverTiles, type RangeAt, type TileItem } from "./productCover.ts";
import { type ProductDescription, type ProductManifest, readProductManifest } from "./productManifest.ts";

/**
 * 32 MiB, counted in the bytes that decodeTile reports. It is where trim() normally stops, not a
 * hard ceiling: when the pinned tiles weigh more, their weight becomes the limit.
 */
const KEPT_BYTES = 32 * 2 ** 20;

export interface SweepOptions<Layer extends string> {
  /** All of the product's unless given. */
  readonly layers?: readonly Layer[];
  readonly signal?: AbortSignal | undefined;
  /** Of the caller's view. Layers are read in pieces for those who look closely. */
  readonly zoom?: number;
  /**
   * "view" unless given. The default is set twice, in sweepRange for the cost reads and in tile()
   * for the tiles, because readItems hands on the option as it came.
   */
  readonly cls?: ReadClass;
  readonly maxTiles?: number;
  /** A wider area, whose tiles the limit counts. */
  readonly capAt?: RangeAt;
  /** Is told which tiles are read. */
  readonly onTiles?: (tiles: readonly TileKey[]) => void;
  /**
   * Told 0 at the start, then once for each tile that ends, failed ones too. Nothing more is told
   * after the signal aborts.
   */
  readonly onProgress?: (done: number, total: number) => void;
}

export interface SweepResult<Layer extends string, Meta, Item> {
  /** Null when it cannot be read. */
  readonly manifest: ProductManifest<Layer, Meta> | null;
  /** The features of each tile, and the key of each, by layer. */
  readonly tiles: Readonly<Record<Layer, readonly (readonly Item[])[]>>;
  /**
   * Runs parallel to `tiles`: keys[layer][i] belongs to tiles[layer][i]. A tile that failed is
   * left out of both, so an index here is no index into the tiles told to onTiles.
   */
  readonly keys: Readonly<Record<Layer, readonly string[]>>;
  /** Words for what could not be read. */
  readonly failures: readonly string[];
  /**
   * A tile from an older release counts here as "network" although its features are given, so a
   * count does not always mean a gap in `tiles`.
   */
  readonly failureReasons: ReasonCounts;
  /** The area needs more tiles than allowed: none was read. */
  readonly capped: boolean;
}

export interface ReadTileFeatures<Item> {
  readonly features: readonly Item[];
  /** False when it came from an older release. */
  readonly current: boolean;
}

interface KeptTile<Item> {
  readonly features: readonly Item[];
  /**
   * The weight in the cache. It is the decoder's figure, taken before `held` may have put other
   * features in place of the decoded ones.
   */
  readonly bytes: number;
}

const failedAs = (error: unknown): FetchFailed =>
  error instanceof FetchFailed ? error : new FetchFailed("network", "network error");

/** The zoom at which a box spans one tile. */
export function boxZoom([west, south, east, north]: Bbox): number {
  // A box 45 degrees wide and no taller in Mercator terms spans 45 / 360 = 1/8 of the world, so
  // its zoom is 3. The larger side decides, and the result may be a fraction. The lower bound of 2
  // ** -24 keeps a box without size at zoom 24 instead of infinity, and the upper bound of 1 keeps
  // the zoom from going below 0.
  return -Math.log2(Math.min(1, Math.max((east - west) / 360, mercY(south) - mercY(north), 2 ** -24)));
}

export class TiledProductReader<Layer extends string, Meta, Item> {
  /** Of the last read of the manifest. */
  failure: FetchFailed | undefined;

  private readonly description: ProductDescription<Layer, Meta, Item>;
  private readonly givenClient: BlockClient | undefined;
  /**
   * Holds the promise, not the manifest, so that callers who come while it is being read share one
   * read.
   */
  private known: { readonly release: string; readonly manifest: Promise<ProductManifest<Layer, Meta>> } | undefined;
  private readonly kept = new TileLru<KeptTile<Item>>(({ bytes }) => bytes);
  private readonly reading = new Map<string, Promise<ReadTileFeatures<Item>>>();

  constructor(description: ProductDescription<Layer, Meta, Item>, client?: BlockClient) {
    this.description = description;
    this.givenClient = client;
    // Goes below KEPT_BYTES, down to the weight of the pinned tiles, which trim() never does.
    whenMemoryShort(() => this.kept.trim(this.kept.pinnedBytes), true);
  }

  private get client(): BlockClient {
    return this.givenClient ?? blockClient();
  }

  /** Null when it cannot be read: `failure` tells why, and the next call tries again. */
  async manifest(): Promise<ProductManifest<Layer, Meta> | null> {
    // Declared outside the try so that the catch can tell which read it was waiting for.
    let known = this.known;
    try {
      const { manifest } = await this.client.release();
      // Looked up again after the wait: another call may have started reading this release
      // meanwhile, and a second read would be wasted.
      known = this.known;
      if (known?.release !== manifest.version) {
        known = { release: manifest.version, manifest: readProductManifest(this.description, this.client) };
        // Stored before it is awaited, or concurrent callers would each start their own read.
        this.known = known;
      }
      const read = await known.manifest;
      this.failure = undefined;
      return read;
    } catch (error) {
      // A late failure must not throw away a newer read that another call has put here since.
      // Dropping its own lets the next call start afresh, since a rejected promise would stay
      // rejected.
      if (this.known === known) this.known = undefined;
      this.failure = failedAs(error);
      return null;
    }
  }

  sweep(bbox: Bbox, options: SweepOptions<Layer> = {}): Promise<SweepResult<Layer, Meta, Item>> {
    // The options are spread last, so a zoom from the caller stands before that of the box.
    return this.sweepRange((zoom) => coverRange(bbox, zoom), { zoom: boxZoom(bbox), ...options });
  }

  /** Only being called off makes it throw. */
  async sweepRange(rangeAt: RangeAt, options: SweepOptions<Layer> = {}): Promise<SweepResult<Layer, Meta, Item>> {
    const { signal, zoom, cls = "view", onTiles } = options;
    const manifest = await cut(this.manifest(), signal);
    const result = this.emptyResult(manifest);
    if (!manifest) {
      this.tellUnread(result);
      return result;
    }
    const cover = this.coverOf(manifest, options);
    const read: CostRead = { client: this.client, cls, signal };
    const items = coverTiles(cover, rangeAt, await cheaperCuts(cover, rangeAt, zoom, read));
    // Returned before anything is pinned, so a capped sweep leaves the pins of the last one as
    // they were.
    if (!items) return { ...result, capped: true };
    // Pinned before the reads start: each tile that arrives calls trim(), whose limit follows the
    // pinned bytes.
    this.kept.pin(items.map(({ key }) => key));
    this.trim();
    onTiles?.(items.map(({ tile }) => tile));
    await this.readItems(manifest, items, result, options);
    return result;
  }

  /** Whether the box needs more tiles than that. */
  async capped(
    bbox: Bbox,
    maxTiles: number,
    layers: readonly Layer[] = this.description.layers,
    zoom = boxZoom(bbox),
  ): Promise<boolean> {
    const manifest = await this.manifest();
    // Without a manifest nothing can be counted. The answer is then no, and a sweep tells the
    // failure itself.
    if (!manifest) return false;
    // Decided by zoom alone, with no cost reads as in sweepRange. With a cut of 9, a view at zoom
    // 9.5 takes the layer in pieces; a layer without a cut never is.
    const cuts = layers.filter((layer) => zoom >= (manifest.cuts[layer] ?? Number.POSITIVE_INFINITY));
    const cover = this.coverOf(manifest, { layers, maxTiles });
    return coverTiles(cover, (at) => coverRange(bbox, at), new Set(cuts)) === undefined;
  }

  /** Shared by all who read it now. Throws a `FetchFailed`. */
  async tile(
    manifest: ProductManifest<Layer, Meta>,
    item: TileItem<Layer>,
    cls: ReadClass = "view",
  ): Promise<ReadTileFeatures<Item>> {
    // Only tiles of the current release are put in `kept`, so a hit can be called current without
    // asking again.
    const kept = this.kept.touch(item.key);
    if (kept) return { features: kept.features, current: true };
    const running = this.reading.get(item.key);
    // Who joins a running read takes it as it is: their own `cls` has no effect. Nothing is
    // awaited between this lookup and the entry below, so two callers cannot both start one.
    if (running) return running;
    const started = this.readItem(manifest, item, cls);
    this.reading.set(item.key, started);
    const ended = () => this.reading.delete(item.key);
    // Both outcomes remove the entry, so a failed tile can be asked for again. Passing `ended`
    // twice also handles the rejection on this branch; with finally() it would surface as
    // unhandled.
    started.then(ended, ended);
    return started;
  }

  private async readItem(
    manifest: ProductManifest<Layer, Meta>,
    { path, key, tile, piece }: TileItem<Layer>,
    cls: ReadClass,
  ): Promise<ReadTileFeatures<Item>> {
    const { product, valid, held } = this.description;
    try {
      const body = await readTile(tile, cls, undefined, this.client);
      if (body === "absent") {
        // A missing piece, or any missing tile of a manifest with `archives`, means that nothing
        // is there. Otherwise the manifest listed the tile, and its absence is a failure.
        if (piece || manifest.archives) return { features: [], current: true };
        throw new FetchFailed("missing", `${product} ${path}: listed, not in its block`);
      }
      const { features, bytes } = decodeTile(body.bytes, valid, body.type === "fbin" ? "bin" : "json");
      const own = held?.(features, manifest.meta) ?? features;
      const current = pieceIsCurrent(body, this.client);
      // One of an older release is read again the next time.
      if (current) {
        this.kept.set(key, { features: own, bytes });
        this.trim();
      }
      return { features: own, current };
    } catch (error) {
      throw failedAs(error);
    }
  }

  private async readItems(
    manifest: ProductManifest<Layer, Meta>,
    items: readonly TileItem<Layer>[],
    result: OpenResult<Layer, Meta, Item>,
    { signal, cls, onProgress }: SweepOptions<Layer>,
  ): Promise<void> {
    let done = 0;
    onProgress?.(0, items.length);
    // Each item catches its own failure, so one bad tile does not end the sweep. Only an abort
    // gets through and rejects the whole.
    const read = await Promise.all(
      items.map(async (item) => {
        try {
          const { features, current } = await cut(this.tile(manifest, item, cls), signal);
          if (!current) countReason(result.failureReasons, "network");
          return features;
        } catch (error) {
          // Must come before the counting: being called off is thrown to the caller, not told as a
          // tile that failed.
          signal?.throwIfAborted();
          countReason(result.failureReasons, reasonOf(error));
          return undefined;
        } finally {
          done += 1;
          if (!signal?.aborted) onProgress?.(done, items.length);
        }
      }),
    );
    // Goes by the order of the items, not by which read ended first. An empty tile is still pushed
    // with its key, since only undefined marks a failure.
    for (const [i, { layer, key }] of items.entries()) {
      const features = read[i];
      if (!features) continue;
      result.tiles[layer].push(features);
      result.keys[layer].push(key);
    }
    const reasons = reasonsOf(result.failureReasons);
    if (reasons.length > 0) result.failures.push(failureLine(this.description.label, reasons));
  }

  private tellUnread({ failures, failureReasons }: OpenResult<Layer, Meta, Item>): void {
    const { label } = this.description;
    // `failure` is shared by all callers, and another call's success may have cleared it by now;
    // then the reason falls back to "network".
    const { reason, message } = this.failure ?? failedAs(undefined);
    const kind = reason === "invalid" || reason === "corrupt" ? "unreadable" : "unreachable";
    console.warn(`${label} tiles.json ${kind}: ${message}`);
    failures.push(indexFailureLine(label, reason));
    countReason(failureReasons, reason);
  }

  private emptyResult(manifest: ProductManifest<Layer, Meta> | null): OpenResult<Layer, Meta, Item> {
    // Every layer of the product gets its own empty list, also when the options ask for fewer, so
    // a result can be read by any layer.
    const each = <Value>() =>
      Object.fromEntries(this.description.layers.map((layer) => [layer, []])) as unknown as Record<Layer, Value[]>;
    return { manifest, tiles: each(), keys: each(), failures: [], failureReasons: {}, capped: false };
  }

  private coverOf(
    manifest: ProductManifest<Layer, Meta>,
    { layers, maxTiles, capAt }: Pick<SweepOptions<Layer>, "layers" | "maxTiles" | "capAt">,
  ): Cover<Layer> {
    const { product, layers: all } = this.description;
    return { product, manifest, layers: layers ?? all, maxTiles, capAt };
  }

  private trim(): void {
    // With 5 MiB pinned the limit is 32 MiB, with 40 MiB pinned it is 40 MiB.
    this.kept.trim(Math.max(KEPT_BYTES, this.kept.pinnedBytes));
  }
}

/** A result that is still being filled. */
interface OpenResult<Layer extends string, Meta, Item> extends SweepResult<Layer, Meta, Item> {
  readonly tiles: Record<Layer, (readonly Item[])[]>;
  readonly keys: Record<Layer, string[]>;
  readonly failures: string[];
}

/** The work goes on for others; this caller stops waiting for it. */
function cut<Value>(work: Promise<Value>, signal: AbortSignal | undefined): Promise<Value> {
  if (!signal) return work;
  return new Promise((resolve, reject) => {
    const cancel = () => reject(signal.reason);
    // An abort that has already happened fires no event, so it is checked by hand.
    if (signal.aborted) cancel();
    signal.addEventListener("abort", cancel, { once: true });
    // Taking the listener off keeps a long-lived signal from gathering one for each tile. Work
    // that fails after the abort is still handled here, and its late reject does nothing.
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", cancel));
  });
}
