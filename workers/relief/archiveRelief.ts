// Reads plates and coverage out of the release's relief archives.
import { composeLevels, levelSide, reduceLevel, splitLevelFile } from "../../src/chart/hachure/levelFile.ts";
import { emptyPlate, PLATE_ZOOM, type Plate, plateKey } from "../../src/chart/hachure/plate.ts";
import { decodePlate } from "../../src/chart/hachure/plateFile.ts";
import type { Place } from "../../src/chart/hachure/plateGrid.ts";
import { type ArchivesRead, LEVELS, RELIEF_DOC } from "../../src/chart/hachure/reliefGate.ts";
import type { ReliefTileSpec } from "../../src/chart/hachure/reliefTile.ts";
import { type TileKey, tileKeyOf } from "../../src/data/blocks/tileKey.ts";
import { whenMemoryShort } from "../../src/data/tiles/memoryShort.ts";
import { TileLru } from "../../src/data/tiles/tileLru.ts";
import { ReleaseList } from "../../storage/blocks/releaseList.ts";
import { type SharedReads, sharedRead } from "../../storage/blocks/sharedRead.ts";
import type { DecodedImage } from "../chartData/decodeImage.ts";
import { parseReliefArchives, type ReliefArchives } from "./reliefArchives.ts";
import type { ReliefTileCache } from "./reliefTileCache.ts";

type Bytes = Uint8Array<ArrayBuffer>;

export interface ReleaseReads {
  /** What the release is known by. */
  version(signal: AbortSignal): Promise<string>;
  doc(path: string, signal: AbortSignal): Promise<unknown>;
  /**
   * Undefined means that the archive has no such tile, which plates() takes for an empty plate and
   * readLevel() for no coverage.
   */
  tile(key: TileKey, signal: AbortSignal): Promise<Bytes | undefined>;
}

interface ArchiveReliefOptions {
  readonly reads: ReleaseReads;
  readonly decode: (bytes: Bytes) => Promise<DecodedImage>;
  /** Coverage as it was shown before. */
  readonly cache?: Pick<ReliefTileCache<Bytes>, "get" | "put"> | undefined;
  readonly onRead?: (read: ArchivesRead) => void;
  readonly now?: () => number;
}

/** A release without archives may get some, and a list that could not be read may come: each tile asks for it. */
const AGAIN = { firstMs: 20_000, capMs: 10 * 60_000 } as const;
const COMPOSED_BYTES = 24 * 2 ** 20;

/**
 * Finds the archive that holds a tile, reads the tile and decodes it. Levels from LEVELS.lowest on
 * are read as they are, and coarser ones are put together from the four tiles beneath, down to
 * that zoom.
 */
export class ArchiveRelief {
  private readonly options: ArchiveReliefOptions;
  private readonly list: ReleaseList<ReliefArchives | undefined>;
  private readonly composed = new TileLru<Bytes>();
  /**
   * Compositions under way, by the same keys as the finished ones, so that tiles asked for at the
   * same time share one.
   */
  private readonly composing: SharedReads<Bytes | undefined> = new Map();

  constructor(options: ArchiveReliefOptions) {
    this.options = options;
    this.list = new ReleaseList(AGAIN, options.now);
    // Whatever is cleared here can be composed again from the levels that are read.
    whenMemoryShort(() => this.composed.clear(), true);
  }

  private async archives(signal: AbortSignal): Promise<ReliefArchives | undefined> {
    const version = await this.options.reads.version(signal);
    return this.list.of(version, () => this.readList());
  }

  private async readList(): Promise<ReliefArchives | undefined> {
    // The signal is one that nobody aborts: the list serves many tiles, and the one that happened
    // to ask first may be cancelled while others still wait.
    const json = await this.options.reads.doc(RELIEF_DOC, new AbortController().signal);
    const { archives, read } = parseReliefArchives(json);
    this.options.onRead?.(read);
    return archives;
  }

  private read(archive: string, [z, x, y]: readonly [number, number, number], signal: AbortSignal) {
    const key = tileKeyOf(`${archive}/${z}/${x}/${y}.bin`, "");
    // Both callers are async, so this reaches them as a rejection: plates() warns and leaves the
    // plate out, while readLevel() passes it on.
    if (!key) throw new Error(`relief archive ${archive}: no address of a tile`);
    return this.options.reads.tile(key, signal);
  }

  /** By their key. Those that no archive holds are left out. */
  async plates(wanted: readonly Place[], signal: AbortSignal): Promise<Map<string, Plate>> {
    const found = new Map<string, Plate>();
    // A list that cannot be read counts as no archives here, whereas level() lets the error
    // through. The catch also swallows an abort, hence the check after it.
    const archives = await this.archives(signal).catch(() => undefined);
    signal.throwIfAborted();
    if (!archives) return found;
    await Promise.all(
      wanted.map(async ({ x, y }) => {
        const archive = archives.plateArchive(x, y);
        // Two kinds of absence differ: a place that no archive covers gets no entry, but a covered
        // place without a tile gets an empty plate.
        if (archive === undefined) return;
        try {
          const bytes = await this.read(archive, [PLATE_ZOOM, x, y], signal);
          found.set(plateKey(x, y), bytes ? decodePlate(bytes, x, y) : emptyPlate(x, y));
        } catch (error) {
          // An abort rejects the whole call, while any other error costs only this one plate.
          signal.throwIfAborted();
          // It is traced instead.
          console.warn(`relief plate ${plateKey(x, y)}:`, error);
        }
      }),
    );
    return found;
  }

  /** Coverage of a coarse tile, to be kept by whoever asks. */
  async level(tile: ReliefTileSpec, signal: AbortSignal): Promise<Bytes | undefined> {
    const archives = await this.archives(signal);
    signal.throwIfAborted();
    if (!archives) return undefined;
    if (tile.zr >= LEVELS.lowest) return this.readLevel(archives, tile, signal);
    // The composed array stays in the store and may be handed to several askers. Each gets a copy,
    // because transferring the kept one would leave it empty for the next.
    return (await this.compose(archives, tile, signal))?.slice();
  }

  private async readLevel(archives: ReliefArchives, tile: ReliefTileSpec, signal: AbortSignal) {
    const archive = archives.levelArchive(tile);
    if (archive === undefined) return undefined;
    const { zr, tx, ty, dpr, whole } = tile;
    const shown = levelSide(dpr);
    const { cache } = this.options;
    // The id of the archives is part of the key, so coverage kept from another list is not found.
    // Reduced and whole levels differ in size and need separate entries.
    const key = `${archives.id}|${zr}/${tx}/${ty}@${shown}${whole ? "whole" : ""}`;
    const kept = (await cache?.get([key]))?.get(key);
    if (kept) return kept;
    const bytes = await this.read(archive, [zr, tx, ty], signal);
    if (!bytes) return undefined;
    const { gain, image } = splitLevelFile(bytes);
    const { width, height, rgba } = await this.options.decode(image);
    const { size } = LEVELS;
    if (width !== size || height !== size) {
      // A picture of another size is refused before it is reduced, and so never reaches the cache.
      throw new Error(`hachure level ${zr}/${tx}/${ty}: ${width} × ${height} px, not ${size}`);
    }
    // With whole set, the level keeps the full size of the archive's picture. Otherwise it shrinks
    // to the side that is shown.
    const level = reduceLevel(redOf(rgba), gain, whole ? size : shown, shown);
    // The answer's own bytes go to the page.
    void cache?.put(key, level.slice());
    return level;
  }

  /** Tiles of several zooms ask for the same ones below them. */
  private async compose(
    archives: ReliefArchives,
    tile: ReliefTileSpec,
    signal: AbortSignal,
  ): Promise<Bytes | undefined> {
    // Answers before anything is read when the list already tells that the levels beneath are not
    // there.
    if (!archives.levelsUnder(tile)) return undefined;
    const { zr, tx, ty, dpr } = tile;
    const key = `${archives.id}|${zr}/${tx}/${ty}@${levelSide(dpr)}`;
    const known = this.composed.touch(key);
    if (known) return known;
    // The work listens to the signal that sharedRead hands it, not to that of a single asker,
    // whose own signal goes in separately.
    return sharedRead(this.composing, key, (stop) => this.composeAnew(archives, tile, key, stop), signal);
  }

  private async composeAnew(
    archives: ReliefArchives,
    { zr, tx, ty, dpr = 1 }: ReliefTileSpec,
    key: string,
    signal: AbortSignal,
  ): Promise<Bytes | undefined> {
    const children = await Promise.all(
      [0, 1, 2, 3].map((k) => {
        // The low bit of k picks the column and the high bit the row. Tile 7/1/1 has the children
        // 8/2/2, 8/3/2, 8/2/3 and 8/3/3, in this order.
        const child = { zr: zr + 1, tx: 2 * tx + (k & 1), ty: 2 * ty + (k >> 1), dpr };
        return child.zr < LEVELS.lowest
          ? this.compose(archives, child, signal)
          : this.readLevel(archives, child, signal);
      }),
    );
    // Children may be undefined: a tile with hills in one quarter is still composed. Without a
    // result nothing is stored, and the next asker tries again.
    const whole = composeLevels(children, levelSide(dpr));
    if (!whole) return undefined;
    this.composed.set(key, whole);
    // Trimmed after each addition, so the store is brought back to its limit whenever it grows.
    this.composed.trim(COMPOSED_BYTES);
    return whole;
  }
}

/**
 * Coverage is taken from the red channel alone: bytes 0, 4, 8 and so on, a quarter of the length.
 */
function redOf(rgba: Bytes): Bytes {
  const red = new Uint8Array(rgba.length / 4);
  for (let i = 0; i < red.length; i += 1) red[i] = rgba[4 * i] as number;
  return red;
}
