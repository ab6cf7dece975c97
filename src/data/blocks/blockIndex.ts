// Which block of a release holds a tile, and which index files would tell. It grows as index files are read.
import { type Bbox, mercX, mercY } from "../../geo.ts";
import type { EntryAnswer } from "./answers.ts";
import type { Zooms } from "./blockMeta.ts";
import type { BlockEntry, IndexContent } from "./indexFile.ts";
import {
  type BlockManifest,
  type Cadence,
  type FileRef,
  type IndexFile,
  type IndexTier,
  indexId,
  isCadence,
  parseArea,
  type ReleaseDoc,
  ROOT_Z,
} from "./releaseManifest.ts";
import type { TileKey, TilePlace } from "./tileKey.ts";

/** The blocks of one source at one band and extent zoom, by the place of their extent tile. */
interface SourceBand {
  readonly band: Zooms;
  readonly extent: number;
  readonly blocks: Map<number, BlockEntry>;
}

/** Which index files are asked about. */
export interface IndexFileFilter {
  readonly cadence?: Cadence;
  /** Files at zooms up to this one. */
  readonly tierZ?: number;
}

/** A tile with its source, or a place alone. */
export type IndexQuery = Omit<TileKey, "source"> & { readonly source?: string };

const fileKey = (cadence: Cadence, tile: TilePlace): string => `${cadence}|${tile.join("/")}`;
const bandKey = (cadence: Cadence, subject: string, band: Zooms): string => `${cadence}|${subject}|${band.join("-")}`;
const placeKey = ({ cadence, subject, band, tile }: BlockEntry): string =>
  `${bandKey(cadence, subject, band)}|${tile.join("/")}`;

/** As one number: no extent lies deeper than zoom 24. */
const place = (x: number, y: number): number => x * 16777216 + y;
const sameBand = (a: Zooms, b: Zooms): boolean => a[0] === b[0] && a[1] === b[1];

function listOf<Key, Item>(map: Map<Key, Item[]>, key: Key): Item[] {
  let list = map.get(key);
  if (!list) {
    list = [];
    map.set(key, list);
  }
  return list;
}

/** The tile at a coarser zoom that holds this one. */
function above([z, x, y]: TilePlace, zoom: number): TilePlace {
  return [zoom, x >> (z - zoom), y >> (z - zoom)];
}

/** Whether they share an area; edges that only touch do not count. */
export function tileMeets([z, x, y]: TilePlace, [west, south, east, north]: Bbox): boolean {
  const side = 2 ** z;
  if (!(y / side < mercY(south) && (y + 1) / side > mercY(north))) return false;
  const x0 = mercX(west);
  const x1 = mercX(east < west ? east + 360 : east);
  return [0, 1].some((turn) => x / side + turn < x1 && (x + 1) / side + turn > x0);
}

export class BlockIndex {
  readonly manifest: BlockManifest;
  readonly #byId = new Map<string, BlockEntry>();
  readonly #bySource = new Map<string, SourceBand[]>();
  readonly #byPlace = new Map<string, BlockEntry>();
  readonly #byBand = new Map<string, BlockEntry[]>();
  /** From coarse to fine. */
  readonly #bands = new Map<Cadence, Zooms[]>();
  readonly #known = new Map<string, IndexFile>();
  readonly #read = new Set<string>();
  readonly #rootSources = new Map<string, ReadonlySet<string>>();
  readonly #files = new Map<string, IndexFile | ReleaseDoc>();
  readonly #cadences: readonly Cadence[];
  /** The tiers whose files the root files hold or name. */
  readonly #tiers: readonly IndexTier[];

  constructor(manifest: BlockManifest) {
    this.manifest = manifest;
    this.#tiers = manifest.index.tiers.filter(({ z }) => z >= ROOT_Z);
    this.#cadences = Object.keys(manifest.index.root).filter(isCadence);
    for (const cadence of this.#cadences) {
      for (const [key, file] of Object.entries(manifest.index.root[cadence] ?? {})) {
        const tile = parseArea(key);
        if (tile) this.know(cadence, tile, file);
      }
    }
    for (const doc of Object.values(manifest.docRefs)) this.#files.set(doc.id, doc);
  }

  know(cadence: Cadence, tile: TilePlace, { url, bytes, size, sha256 }: FileRef): void {
    const file: IndexFile = { id: indexId(cadence, sha256), url, bytes, size, sha256, tile, index: true, cadence };
    this.#known.set(fileKey(cadence, tile), file);
    this.#files.set(file.id, file);
  }

  add(blocks: Iterable<BlockEntry>): void {
    for (const block of blocks) {
      const { cadence, subject, band, tile } = block;
      this.#byId.set(block.id, block);
      this.#byPlace.set(placeKey(block), block);
      listOf(this.#byBand, bandKey(cadence, subject, band)).push(block);
      const bands = listOf(this.#bands, cadence);
      if (!bands.some((other) => sameBand(other, band))) {
        bands.push(band);
        bands.sort((a, b) => a[0] - b[0]);
      }
      for (const source of block.sources) {
        const held = listOf(this.#bySource, source);
        let at = held.find((other) => other.extent === tile[0] && sameBand(other.band, band));
        if (!at) {
          at = { band, extent: tile[0], blocks: new Map() };
          held.push(at);
        }
        at.blocks.set(place(tile[1], tile[2]), block);
      }
    }
  }

  /** Takes in what an index file says, once. */
  addFile({ cadence, tile }: Pick<IndexFile, "cadence" | "tile">, content: IndexContent): void {
    const key = fileKey(cadence, tile);
    if (this.#read.has(key)) return;
    this.#read.add(key);
    this.add(content.blocks);
    for (const [zoom, files] of Object.entries(content.children)) {
      for (const [area, file] of Object.entries(files)) {
        const child = parseArea(area, Number(zoom));
        if (child) this.know(cadence, child, file);
      }
    }
    if (content.sources) this.#rootSources.set(key, new Set(content.sources));
  }

  isRead({ cadence, tile }: Pick<IndexFile, "cadence" | "tile">): boolean {
    return this.#read.has(fileKey(cadence, tile));
  }

  /** The index files not read yet that may list the block of a tile. */
  filesFor(key: IndexQuery): IndexFile[] {
    return this.#cadences.flatMap((cadence) => this.#cadenceFilesFor(cadence, key));
  }

  /** The cadence's world file, then the root file of the area or, once that is read, the files of deeper tiers. */
  #cadenceFilesFor(cadence: Cadence, { source, z, x, y }: IndexQuery): IndexFile[] {
    const files = this.#unread(cadence, [0, 0, 0]);
    const tiers = this.#tiers.filter(({ extentFrom }) => extentFrom <= z);
    if (tiers.length === 0) return files;
    const root = above([z, x, y], ROOT_Z);
    const rootKey = fileKey(cadence, root);
    if (!this.#known.has(rootKey)) return files;
    if (!this.#read.has(rootKey)) return [...files, ...this.#unread(cadence, root)];
    if (source !== undefined && this.#rootSources.get(rootKey)?.has(source) === false) return files;
    return [...files, ...tiers.flatMap((tier) => this.#unread(cadence, above([z, x, y], tier.z)))];
  }

  #unread(cadence: Cadence, tile: TilePlace): IndexFile[] {
    const key = fileKey(cadence, tile);
    const file = this.#known.get(key);
    return file && !this.#read.has(key) ? [file] : [];
  }

  /** The block that holds a tile. Of several the finest, unless `prefer` chooses. */
  blockFor(key: TileKey, prefer?: (candidates: readonly BlockEntry[]) => BlockEntry): EntryAnswer {
    const { source, z, x, y } = key;
    let finest: BlockEntry | undefined;
    let others: BlockEntry[] | undefined;
    for (const { band, extent, blocks } of this.#bySource.get(source) ?? []) {
      if (z < band[0] || z > band[1]) continue;
      const block = blocks.get(place(x >> (z - extent), y >> (z - extent)));
      if (!block) continue;
      if (prefer && finest) others = [...(others ?? [finest]), block];
      if (!finest || band[0] > finest.band[0]) finest = block;
    }
    if (finest) return prefer && others ? prefer(others) : finest;
    return this.#cadences.some((cadence) => this.#cadenceFilesFor(cadence, key).length > 0) ? "not yet" : "none";
  }

  /** The known index files, not read yet, whose area meets the box. */
  filesUnder(bbox: Bbox, only: IndexFileFilter = {}): IndexFile[] {
    return this.#filesOf(bbox, only, false);
  }

  filesReadUnder(bbox: Bbox, only: IndexFileFilter = {}): IndexFile[] {
    return this.#filesOf(bbox, only, true);
  }

  #filesOf(bbox: Bbox, { cadence, tierZ = Infinity }: IndexFileFilter, read: boolean): IndexFile[] {
    return [...this.#known.values()].filter(
      (file) =>
        (cadence === undefined || file.cadence === cadence) &&
        file.tile[0] <= tierZ &&
        this.isRead(file) === read &&
        tileMeets(file.tile, bbox),
    );
  }

  /** The block, index file or document of an id. */
  fetchable(id: string): BlockEntry | IndexFile | ReleaseDoc | undefined {
    return this.#byId.get(id) ?? this.#files.get(id);
  }

  blocksIn(cadence: Cadence, subject: string, band: Zooms, bbox: Bbox): BlockEntry[] {
    return (this.#byBand.get(bandKey(cadence, subject, band)) ?? []).filter(({ tile }) => tileMeets(tile, bbox));
  }

  /** One block for each place. */
  allIn(bbox: Bbox): BlockEntry[] {
    return [...this.#byPlace.values()].filter(({ tile }) => tileMeets(tile, bbox));
  }

  /** The bands of the block's cadence next to its own. */
  bandsBeside({ cadence, band }: BlockEntry): { readonly coarser?: Zooms; readonly finer?: Zooms } {
    const bands = this.#bands.get(cadence) ?? [];
    const at = bands.findIndex((other) => sameBand(other, band));
    const coarser = bands[at - 1];
    const finer = at < 0 ? undefined : bands[at + 1];
    return { ...(coarser && { coarser }), ...(finer && { finer }) };
  }
}
