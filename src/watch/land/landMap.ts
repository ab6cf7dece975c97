// Land and water about the boat and her crew, known without the page.

import { fromUtf8 } from "../../bytes.ts";
import type { TileKey } from "../../data/blocks/tileKey.ts";
import {
  cellM,
  cellOf,
  type DiscTile,
  discInTile,
  MEETS_LAND,
  MEETS_UNKNOWN,
  MEETS_WATER,
  meetsOf,
  tilesOfDisc,
} from "../../data/land/landDisc.ts";
import {
  CHILDREN,
  childIndex,
  DETAIL_Z,
  INDEX_Z,
  LAND,
  type LandIndex,
  type LandTileDetail,
  parseDetail,
  parseIndex,
  SIDE,
  SPLIT,
  UNKNOWN,
} from "../../data/land/landTile.ts";
import type { LatLon } from "../../geo.ts";
import type { PartContext } from "../context.ts";
import { type BlockUse, tileName } from "../coreBlocks/blockUse.ts";
import { CoreBlocks } from "../coreBlocks/coreBlocks.ts";
import type { ReleaseRead } from "../coreBlocks/releaseRead.ts";
import type { KeyValueStore } from "../coreBlocks/useStore.ts";
import type { CoreInput } from "../input.ts";
import { DecodedTiles } from "./decodedTiles.ts";

const KEEP_BYTES = 8_388_608;
const LAND_INDEX_SOURCE = "land/v1/i";
const LAND_DETAIL_SOURCE = "land/v1/c";

const LAND_USE: BlockUse = {
  name: "land",
  cadences: ["land"],
  sources: [LAND_INDEX_SOURCE, LAND_DETAIL_SOURCE],
  docs: [],
  keepBytes: KEEP_BYTES,
  pins: true,
  text: fromUtf8,
};

/** How far about the most important point land is read ahead, and about the others. */
const PREFETCH_M = 20_000;
const OTHERS_M = 500;
/** Land whose edge may be farther off can hide a canal. */
const FINE_ERR_M = 15;
/** Beyond it the tile grid ends. */
const MAX_LAT = 85;
/** A disc of more tiles to its radius says nothing about a place, and takes long. */
const MAX_RADIUS_TILES = 32;
const SHORE = MEETS_WATER | MEETS_LAND;

export class LandMap {
  readonly #blocks: CoreBlocks;
  readonly #indexes: DecodedTiles<LandIndex>;
  readonly #details: DecodedTiles<LandTileDetail>;
  #wantKey = "";

  constructor(release?: ReleaseRead | string, kv?: KeyValueStore) {
    this.#blocks = new CoreBlocks(LAND_USE, release, kv);
    this.#indexes = new DecodedTiles(this.#blocks, {
      source: LAND_INDEX_SOURCE,
      z: INDEX_Z,
      parse: parseIndex,
      limit: 64,
    });
    this.#details = new DecodedTiles(this.#blocks, {
      source: LAND_DETAIL_SOURCE,
      z: DETAIL_Z,
      parse: parseDetail,
      limit: 48,
    });
  }

  /** Answers kept from before are out of date once it changed. */
  get version(): number {
    return this.#blocks.version;
  }

  /** `focus`: the points to read about, the most important first. */
  step(context: PartContext, input: CoreInput, focus: readonly LatLon[]): void {
    this.#blocks.step(context, input);
    this.#indexes.refresh();
    this.#details.refresh();
    this.#want(context, focus);
    this.#blocks.send(context);
  }

  #want(context: PartContext, focus: readonly LatLon[]): void {
    const points = focus.filter(({ lat, lon }) => Math.abs(lat) < MAX_LAT && Number.isFinite(lon));
    const places = points.map(({ lat, lon }) => cellOf(lat, lon).map((cell) => Math.floor(cell / SIDE)));
    const wantKey = [this.#blocks.wantKey(context.m), ...places].join("|");
    if (wantKey === this.#wantKey) return;
    this.#wantKey = wantKey;
    const keys = new Map<string, TileKey>();
    for (const [i, point] of points.entries()) {
      for (const key of this.#keysAbout(point, i === 0 ? PREFETCH_M : OTHERS_M)) keys.set(tileName(key), key);
    }
    this.#blocks.want(context, [...keys.values()]);
  }

  /** The nearest tiles first. Detail tiles follow once the index tile over them tells that they exist. */
  #keysAbout({ lat, lon }: LatLon, radiusM: number): TileKey[] {
    const [cx, cy] = cellOf(lat, lon);
    const far = ({ ox, y }: DiscTile) => Math.hypot((ox + 0.5) * SIDE - cx, (y + 0.5) * SIDE - cy);
    return tilesOfDisc(cx, cy, radiusM / cellM(lat))
      .sort((a, b) => far(a) - far(b))
      .flatMap(({ x, y }) => {
        const index = {
          source: LAND_INDEX_SOURCE,
          z: INDEX_Z,
          x: Math.floor(x / CHILDREN),
          y: Math.floor(y / CHILDREN),
        };
        if (this.#codeOf(x, y) !== SPLIT) return [index];
        return [index, { source: LAND_DETAIL_SOURCE, z: DETAIL_Z, x, y }];
      });
  }

  #codeOf(x: number, y: number): number {
    const index = this.#indexes.get(Math.floor(x / CHILDREN), Math.floor(y / CHILDREN));
    return index?.codes[childIndex(x, y)] ?? UNKNOWN;
  }

  /** What the disc about a point meets: bits of land, water and the unknown. */
  classes(lat: number, lon: number, radiusM: number): number {
    const disc = discOf(lat, lon, radiusM);
    let met = 0;
    for (const tile of disc.tiles) {
      met |= this.#meets(disc, tile);
      if ((met & SHORE) === SHORE) break;
    }
    return met === 0 ? MEETS_UNKNOWN : met;
  }

  #meets({ cx, cy, r }: Disc, { x, y, ox }: DiscTile): number {
    const code = this.#codeOf(x, y);
    if (code !== SPLIT) return meetsOf(code);
    const detail = this.#details.get(x, y);
    return detail ? discInTile(detail, cx - ox * SIDE, cy - y * SIDE, r) : MEETS_UNKNOWN;
  }

  /** Null where part of the disc is not known. */
  ground(lat: number, lon: number, marginM: number): "coast" | "land" | "water" | null {
    const met = this.classes(lat, lon, marginM);
    if ((met & SHORE) === SHORE) return "coast";
    if ((met & MEETS_UNKNOWN) !== 0) return null;
    return met === MEETS_LAND ? "land" : "water";
  }

  /** Whether the disc meets land drawn so coarsely that a canal may be missing. */
  coarse(lat: number, lon: number, radiusM: number): boolean {
    const disc = discOf(lat, lon, radiusM);
    return disc.tiles.some((tile) => {
      const code = this.#codeOf(tile.x, tile.y);
      if (code !== SPLIT) return code === LAND;
      const detail = this.#details.get(tile.x, tile.y);
      return detail !== undefined && detail.errM > FINE_ERR_M && (this.#meets(disc, tile) & MEETS_LAND) !== 0;
    });
  }
}

/** In cells. */
interface Disc {
  readonly cx: number;
  readonly cy: number;
  readonly r: number;
  readonly tiles: readonly DiscTile[];
}

/** Without tiles where the disc is no place. */
function discOf(lat: number, lon: number, radiusM: number): Disc {
  const [cx, cy] = cellOf(lat, lon);
  const r = Math.max(0, radiusM) / cellM(lat);
  const isPlace = r <= MAX_RADIUS_TILES * SIDE && Number.isFinite(cx);
  return { cx, cy, r, tiles: isPlace ? tilesOfDisc(cx, cy, r) : [] };
}
