// Reads depth tiles out of the blocks that the core holds, and decodes them slice by slice in bulk steps.

import { fromB64url } from "../../bytes.ts";
import { subSquare, type TileBytes } from "../../chart/depth/terrainTiles.ts";
import { API_ROOT } from "../../data/bathymetry/dataRoots.ts";
import { REFUSED_URL } from "../../data/bathymetry/tileRouting.ts";
import { BlockCorrupt } from "../../data/blocks/blockErrors.ts";
import { decodeU32, rasterSize } from "../../data/blocks/rasterPayload.ts";
import { TerrainDecode } from "../../data/blocks/terrainPayload.ts";
import { type TileKey, tileKeyOf } from "../../data/blocks/tileKey.ts";
import { TILE } from "../../data/tiles/tileGrid.ts";
import { type ReaderBlocks, tileName } from "../coreBlocks/blockUse.ts";
import { BULK_SLICE_BYTES } from "../coreBlocks/releaseRead.ts";

export const RGBA_TILES = 16;
const CODED_TILES = 4;
const TILE_ROWS = 96;
const URLS_KEPT = 256;
const UNDECODABLE_KEPT = 256;
/** Archives leave out what a coarser tile shows as well, but never more than down to here. */
const ARCHIVE_MIN_ZOOM = 9;
const ARCHIVE_TILE = /\.pmtiles\/\d+\/\d+\/\d+\.(?:png|json\.gz)$/;

/** A tile that is held, or the ancestor that shows its place. */
export interface HeldTile {
  /** Names its block too: another release may hold other depths under the same key. */
  readonly id: string;
  readonly key: TileKey;
  /** By how many zooms the ancestor is coarser, and where the tile lies in it. */
  readonly up: number;
  readonly x: number;
  readonly y: number;
}

export type FoundTile = HeldTile | "absent" | "failed" | "pending";

interface Address {
  /** How problems name it. */
  readonly name: string;
  readonly key: TileKey | undefined;
  readonly isArchive: boolean;
}

/** What a read back payload still has to become. */
type Coded = { readonly terrain: TerrainDecode } | { readonly palette: Uint8Array };

/** The blocks as far as tiles are read from them. */
export type TileBlocks = Pick<ReaderBlocks, "bulkStep" | "covers" | "locate" | "failed" | "has" | "tile" | "spend">;

export class DepthTiles {
  /** Reads that failed in this step, with why. */
  readonly problems = new Set<string>();
  /** Work was put off for want of a bulk step. */
  owed = false;
  readonly #blocks: TileBlocks;
  #hasUnit = false;
  readonly #addresses = new Map<string, Address>();
  /** Decoded tiles and squares cut out of ancestors, and payloads under way; the most recently used last. */
  readonly #rgba = new Map<string, TileBytes>();
  readonly #squares = new Map<string, TileBytes>();
  readonly #coded = new Map<string, Coded>();
  readonly #undecodable = new Set<string>();
  /** What this step used: a layer needs all its tiles at once, however many that are. */
  readonly #used = new Set<string>();

  constructor(blocks: TileBlocks) {
    this.#blocks = blocks;
  }

  get held(): { readonly rgba: number; readonly squares: number } {
    return { rgba: this.#rgba.size, squares: this.#squares.size };
  }

  /** A bulk step has one unit of work, any other none. */
  begin(): void {
    this.problems.clear();
    this.owed = false;
    this.#hasUnit = this.#blocks.bulkStep;
    this.#used.clear();
  }

  /** Whether the step's unit of work was left; else the host is asked for a bulk step. */
  takeUnit(): boolean {
    if (!this.#hasUnit) {
      this.owed = true;
      return false;
    }
    this.#hasUnit = false;
    this.#blocks.spend(BULK_SLICE_BYTES);
    return true;
  }

  // Finding

  /** Adds every tile that it looks for to `asked`, by name. */
  find(url: string, absentOk: boolean, asked: Map<string, TileKey>): FoundTile {
    const { name, key, isArchive } = this.#addressOf(url);
    if (url.startsWith(REFUSED_URL)) return this.#fail(`${name}: a row this build cannot read`);
    if (!key) return this.#fail(`${name}: not a tile`);
    const coarsest = isArchive ? Math.min(key.z, ARCHIVE_MIN_ZOOM) : key.z;
    for (let up = 0; key.z - up >= coarsest; up += 1) {
      const found = this.#inBlocks({ source: key.source, z: key.z - up, x: key.x >> up, y: key.y >> up }, asked);
      if (found === "failed") return this.#fail(`${name}: its read failed`);
      if (found === "pending") return found;
      if (found)
        return { id: up === 0 ? found.id : `${found.id}>${key.x}/${key.y}`, key: found.key, up, x: key.x, y: key.y };
    }
    return absentOk ? "absent" : this.#fail(`${name}: missing from its row`);
  }

  #fail(problem: string): "failed" {
    this.problems.add(problem);
    return "failed";
  }

  #addressOf(url: string): Address {
    let address = this.#addresses.get(url);
    if (!address) {
      const path = url.replace(/[?#].*$/s, "");
      address = {
        name: path.split("/").slice(-4).join("/"),
        key: tileKeyOf(url, API_ROOT),
        isArchive: ARCHIVE_TILE.test(path),
      };
      if (this.#addresses.size >= URLS_KEPT) this.#addresses.clear();
      this.#addresses.set(url, address);
    }
    return address;
  }

  /** Nothing where the release has no such tile. */
  #inBlocks(
    key: TileKey,
    asked: Map<string, TileKey>,
  ): { readonly id: string; readonly key: TileKey } | "failed" | "pending" | undefined {
    const blocks = this.#blocks;
    const name = tileName(key);
    asked.set(name, key);
    if (blocks.covers(key) === "no") return undefined;
    const block = blocks.locate(key);
    const id = `${block} ${name}`;
    if (block !== undefined && blocks.has(key)) return this.#undecodable.has(id) ? "failed" : { id, key };
    // Also a block that stands in for one on its way: a coarser tile shows the place meanwhile.
    if (block !== undefined) return undefined;
    return blocks.failed(key) ? "failed" : "pending";
  }

  // Decoding

  /** The tile's texels; nothing while they are still to be decoded. */
  pixels(tile: HeldTile): TileBytes | undefined {
    if (tile.up === 0) return this.#decoded(tile.id, tile.key);
    this.#used.add(tile.id);
    const known = recent(this.#squares, tile.id);
    if (known) return known;
    const ancestor = this.#decoded(tile.id.slice(0, tile.id.lastIndexOf(">")), tile.key);
    if (!ancestor) return undefined;
    const square = subSquare(ancestor, tile.up, tile.x, tile.y);
    this.#squares.set(tile.id, square);
    return square;
  }

  #decoded(id: string, key: TileKey): TileBytes | undefined {
    this.#used.add(id);
    const known = recent(this.#rgba, id);
    if (known) return known;
    if (!this.takeUnit()) return undefined;
    try {
      const coded = recent(this.#coded, id);
      if (!coded) {
        const text = this.#blocks.tile(key);
        // A damaged text is dropped with its block, which is then fetched again.
        if (text === undefined) return undefined;
        this.#coded.set(id, codedOf(text));
      }
      const rgba = coded && nextSlice(coded);
      if (!rgba) {
        // The rest of it takes further bulk steps, also where no other tile waits for one.
        this.owed = true;
        return undefined;
      }
      this.#coded.delete(id);
      this.#rgba.set(id, rgba);
      return rgba;
    } catch {
      this.#coded.delete(id);
      if (this.#undecodable.size >= UNDECODABLE_KEPT) this.#undecodable.clear();
      this.#undecodable.add(id);
      // The next step finds that it failed.
      this.owed = true;
      return undefined;
    }
  }

  // Letting go

  end(): void {
    trim(this.#rgba, RGBA_TILES, this.#used);
    trim(this.#squares, RGBA_TILES, this.#used);
    trim(this.#coded, CODED_TILES, this.#used);
  }

  release(): void {
    for (const kept of [this.#rgba, this.#squares, this.#coded, this.#undecodable]) kept.clear();
    this.owed = false;
  }
}

/** An item, made the most recently used. */
function recent<Item>(map: Map<string, Item>, id: string): Item | undefined {
  const item = map.get(id);
  if (item === undefined) return undefined;
  map.delete(id);
  map.set(id, item);
  return item;
}

/** Lets the oldest go beyond the limit, but nothing that is in use. */
function trim(map: Map<string, unknown>, limit: number, used: ReadonlySet<string>): void {
  for (const id of map.keys()) {
    if (map.size <= limit) return;
    if (!used.has(id)) map.delete(id);
  }
}

/** Throws for a text that is no raster of a tile's size, before anything is set aside for it. */
function codedOf(text: string): Coded {
  const payload = fromB64url(text.slice(1));
  if (text.startsWith("t")) {
    const terrain = new TerrainDecode(payload);
    checkSize(terrain);
    return { terrain };
  }
  if (!text.startsWith("u")) throw new BlockCorrupt("not a raster");
  checkSize(rasterSize("u32", payload));
  return { palette: payload };
}

function checkSize({ width, height }: { readonly width: number; readonly height: number }): void {
  if (width !== TILE || height !== TILE) throw new BlockCorrupt(`a tile of ${width} x ${height}`);
}

/** Nothing while rows are left. */
function nextSlice(coded: Coded): TileBytes | undefined {
  if ("palette" in coded) return decodeU32(coded.palette).rgba;
  return coded.terrain.rows(TILE_ROWS) ? coded.terrain.rgba() : undefined;
}
