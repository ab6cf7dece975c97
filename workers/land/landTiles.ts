// The land map as far as a worker holds it: which areas are land or water, and the quadtrees of those with a shore.

import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import type { FailReason } from "../../src/data/blocks/fetchFailed.ts";
import type { TileKey } from "../../src/data/blocks/tileKey.ts";
import { reasonOf } from "../../src/data/failureWords.ts";
import {
  CHILDREN,
  childIndex,
  DETAIL_Z,
  INDEX_Z,
  type LandIndex,
  type LandTileDetail,
  parseDetail,
  parseIndex,
  SPLIT,
  UNKNOWN,
} from "../../src/data/land/landTile.ts";
import type { BlockClient } from "../../storage/blocks/blockClient.ts";
import { readText } from "../../storage/blocks/blockReads.ts";

export const LAND_INDEX = "land/v1/i";
export const LAND_DETAIL = "land/v1/c";

/** Below this zoom of a chart nobody asks the land tiles. */
export const LAND_GATE_Z = 9;

/** A tile that failed is left alone for so long. */
const BACK_OFF_MS = 5000;
/** Those with a shore, besides all that the last views asked for. */
const MOST_DETAILS = 1024;

/** A place among the detail tiles. */
export type DetailPlace = readonly [x: number, y: number];

interface Held<Tile> {
  readonly tile: Tile;
  /** Another for each tile that is put in. */
  readonly version: number;
  /** It came from an older release, or there is a newer one now: it serves, and is read again with the next view. */
  stale: boolean;
}

interface Failure {
  readonly atMs: number;
  readonly reason: FailReason;
}

const nameOf = ({ source, z, x, y }: TileKey): string => `${source}/${z}/${x}/${y}`;
const placeOf = (x: number, y: number): number => y * 2 ** DETAIL_Z + x;

export class LandTiles {
  /** Changes with everything that is held. */
  epoch = 0;
  readonly failures = new Map<string, Failure>();

  private readonly blocks: BlockClient;
  private readonly now: () => number;
  private readonly indexes = new Map<number, Held<LandIndex | "absent">>();
  /** Those not used for longest first. */
  private readonly details = new Map<number, Held<LandTileDetail>>();
  /** What was last asked for, of each class: a large screen may need more than are kept otherwise. */
  private readonly asked = new Map<ReadClass, ReadonlyMap<number, DetailPlace>>();
  private readonly mostDetails: number;
  private readonly reading = new Map<string, Promise<void>>();
  /** Changes with the release. */
  private generation = 0;

  constructor(blocks: BlockClient, now: () => number = () => performance.now(), mostDetails = MOST_DETAILS) {
    this.blocks = blocks;
    this.mostDetails = mostDetails;
    this.now = now;
    blocks.adopted.add(() => this.outdate());
  }

  private outdate(): void {
    this.generation += 1;
    this.epoch += 1;
    this.failures.clear();
    for (const held of [...this.indexes.values(), ...this.details.values()]) held.stale = true;
  }

  // What is held. Columns are those of the world, 0 to 2047.

  /** Of a detail tile's area: water, land, split by a shore, or unknown. */
  codeAt(x: number, y: number): number {
    const index = this.indexOf(x, y)?.tile;
    return typeof index === "object" ? (index.codes[childIndex(x, y)] ?? UNKNOWN) : UNKNOWN;
  }

  hasIndex(x: number, y: number): boolean {
    return this.indexOf(x, y) !== undefined;
  }

  detail(x: number, y: number): LandTileDetail | undefined {
    return this.details.get(placeOf(x, y))?.tile;
  }

  /** Nothing while it is not held. */
  indexVersion(x: number, y: number): number | undefined {
    return this.indexOf(x, y)?.version;
  }

  detailVersion(x: number, y: number): number | undefined {
    return this.details.get(placeOf(x, y))?.version;
  }

  /** Whether what is known of a place may change with the next read. */
  isStale(x: number, y: number): boolean {
    return this.indexOf(x, y)?.stale === true || this.details.get(placeOf(x, y))?.stale === true;
  }

  /** Why a place is not known, where its last read failed. */
  failureAt(x: number, y: number): FailReason | undefined {
    if (this.failures.size === 0) return undefined;
    const key = this.hasIndex(x, y) ? detailKey(x, y) : indexKey(x, y);
    return this.failures.get(nameOf(key))?.reason;
  }

  private indexOf(x: number, y: number): Held<LandIndex | "absent"> | undefined {
    return this.indexes.get(placeOf(Math.floor(x / CHILDREN), Math.floor(y / CHILDREN)));
  }

  // Reading

  /** Resolves when these places are held, known to have no tile, or failed. */
  async loadLandView(places: readonly DetailPlace[], cls: ReadClass = "view"): Promise<void> {
    const wanted = new Map(places.map((place) => [placeOf(...place), place]));
    this.asked.set(cls, wanted);
    const indexes = new Map([...wanted.values()].map(([x, y]) => [nameOf(indexKey(x, y)), indexKey(x, y)]));
    await Promise.all([...indexes.values()].map((key) => this.loadIndex(key, cls)));
    await Promise.all([...wanted.values()].map(([x, y]) => this.loadDetail(x, y, cls)));
  }

  private async loadIndex(key: TileKey, cls: ReadClass): Promise<void> {
    const place = placeOf(key.x, key.y);
    if (this.indexes.get(place)?.stale === false) return;
    await this.readLandTile(key, cls, (text, current) => {
      const tile = text === undefined ? "absent" : parseIndex(text, key.x, key.y);
      if (!tile) return false;
      this.indexes.set(place, this.held(tile, current));
      return true;
    });
  }

  private async loadDetail(x: number, y: number, cls: ReadClass): Promise<void> {
    const place = placeOf(x, y);
    const held = this.details.get(place);
    if (this.codeAt(x, y) !== SPLIT) {
      if (this.details.delete(place)) this.epoch += 1;
      return;
    }
    if (held) this.putNewest(place, held);
    if (held?.stale === false) return;
    await this.readLandTile(detailKey(x, y), cls, (text, current) => {
      const tile = text === undefined ? undefined : parseDetail(text, x, y);
      if (!tile) return false;
      this.putNewest(place, this.held(tile, current));
      return true;
    });
  }

  private held<Tile>(tile: Tile, current: boolean): Held<Tile> {
    this.epoch += 1;
    return { tile, version: this.epoch, stale: !current };
  }

  private putNewest(place: number, held: Held<LandTileDetail>): void {
    this.details.delete(place);
    this.details.set(place, held);
    if (this.details.size <= this.mostDetails) return;
    const asked = [...this.asked.values()];
    for (const oldest of this.details.keys()) {
      if (this.details.size <= this.mostDetails) break;
      if (asked.some((places) => places.has(oldest))) continue;
      this.details.delete(oldest);
      this.epoch += 1;
    }
  }

  /**
   * `take` is given the text, nothing for a tile that the release does not have, and whether it is of the followed
   * release. It answers whether the text was the tile. All who ask meanwhile share one read.
   */
  readLandTile(
    key: TileKey,
    cls: ReadClass,
    take: (text: string | undefined, current: boolean) => boolean,
  ): Promise<void> {
    const name = nameOf(key);
    const running = this.reading.get(name);
    if (running) return running;
    const failure = this.failures.get(name);
    if (failure && this.now() - failure.atMs < BACK_OFF_MS) return Promise.resolve();
    const started = this.readOnce(key, name, cls, take).finally(() => {
      if (this.reading.get(name) === started) this.reading.delete(name);
    });
    this.reading.set(name, started);
    return started;
  }

  private async readOnce(
    key: TileKey,
    name: string,
    cls: ReadClass,
    take: (text: string | undefined, current: boolean) => boolean,
  ): Promise<void> {
    for (;;) {
      const { generation } = this;
      let failed: FailReason | undefined;
      try {
        const { text, current } = await readText(key, cls, undefined, this.blocks);
        if (generation !== this.generation) continue;
        if (!take(text, current)) failed = "invalid";
      } catch (error) {
        if (generation !== this.generation) continue;
        failed = reasonOf(error);
      }
      if (failed) {
        this.failures.set(name, { atMs: this.now(), reason: failed });
        this.epoch += 1;
      } else this.failures.delete(name);
      return;
    }
  }

  stats(): Readonly<Record<string, number>> {
    return { "land.indexes": this.indexes.size, "land.details": this.details.size, "land.failed": this.failures.size };
  }
}

function indexKey(x: number, y: number): TileKey {
  return { source: LAND_INDEX, z: INDEX_Z, x: Math.floor(x / CHILDREN), y: Math.floor(y / CHILDREN) };
}

const detailKey = (x: number, y: number): TileKey => ({ source: LAND_DETAIL, z: DETAIL_Z, x, y });
