// Which tiles of a product cover an area: whole ones, or the smaller pieces that a layer is cut into as well.
import { API_ROOT } from "../../src/data/bathymetry/dataRoots.ts";
import { type TileKey, tileKeyOf } from "../../src/data/blocks/tileKey.ts";
import { placePrefix } from "../../src/data/features/tiledManifest.ts";
import { type TileRange, wrapTileX } from "../../src/data/tiles/tileGrid.ts";
import { bboxIntersects, tileBoundsAt } from "../../src/geo.ts";
import type { ProductManifest } from "./productManifest.ts";

export interface TileItem<Layer extends string = string> {
  readonly layer: Layer;
  /** Cut finer than the layer's own tiles. Where it is absent there is nothing. */
  readonly piece: boolean;
  readonly path: string;
  /** What its features are kept under: it names the release too. */
  readonly key: string;
  readonly tile: TileKey;
}

/** The tiles of a zoom that an area needs. */
export type RangeAt = (zoom: number) => TileRange | readonly TileRange[];

export interface Cover<Layer extends string> {
  readonly product: string;
  readonly manifest: ProductManifest<Layer>;
  readonly layers: readonly Layer[];
  /** No cover needs more tiles. */
  readonly maxTiles?: number | undefined;
  /** A wider area, whose tiles the limit counts instead. */
  readonly capAt?: RangeAt | undefined;
}

/** Nothing when there are more than `limit`. Layers in `cuts` are listed in pieces. */
export function listTiles<Layer extends string>(
  { product, manifest, layers }: Cover<Layer>,
  rangeAt: RangeAt,
  cuts: ReadonlySet<Layer>,
  limit = Number.POSITIVE_INFINITY,
): TileItem<Layer>[] | undefined {
  const items: TileItem<Layer>[] = [];
  for (const layer of layers) {
    const own = manifest.zooms[layer];
    const zoom = (cuts.has(layer) ? manifest.cuts[layer] : undefined) ?? own;
    for (const [x, y] of placesIn(rangeAt(zoom), zoom)) {
      const place = { layer, zoom, x, y, below: zoom - own };
      items.push(...(manifest.archives ? archived(manifest, place) : published(product, manifest, place)));
      if (items.length > limit) return undefined;
    }
  }
  return items;
}

/** Each place once, with its column in the world. */
function* placesIn(ranges: TileRange | readonly TileRange[], zoom: number): Generator<readonly [x: number, y: number]> {
  const side = 2 ** zoom;
  const list = "x0" in ranges ? [ranges] : ranges;
  const seen = new Set<number>();
  for (const { x0, x1, y0, y1 } of list) {
    for (let y = Math.max(0, y0); y <= Math.min(side - 1, y1); y += 1) {
      for (let column = x0; column <= Math.min(x1, x0 + side - 1); column += 1) {
        const x = wrapTileX(column, zoom);
        if (list.length > 1) {
          if (seen.has(y * side + x)) continue;
          seen.add(y * side + x);
        }
        yield [x, y];
      }
    }
  }
}

interface Place<Layer> {
  readonly layer: Layer;
  readonly zoom: number;
  readonly x: number;
  readonly y: number;
  /** By how many zooms it lies below the layer's own tiles. */
  readonly below: number;
}

function published<Layer extends string>(
  product: string,
  manifest: ProductManifest<Layer>,
  { layer, zoom, x, y, below }: Place<Layer>,
): TileItem<Layer>[] {
  if (!manifest.index[layer].has(`${x >> below}/${y >> below}`)) return [];
  const prefix = placePrefix(manifest, layer);
  const place = `${zoom}/${x}/${y}`;
  return [
    {
      layer,
      piece: below > 0,
      path: `${prefix}/${place}`,
      key: `p|${manifest.version ?? ""}|${layer}|${place}`,
      tile: { source: `${product}/v1/${prefix}`, z: zoom, x, y },
    },
  ];
}

/** One for each archive that reaches into the tile. */
function archived<Layer extends string>(
  { archives = [] }: ProductManifest<Layer>,
  { layer, zoom, x, y }: Place<Layer>,
): TileItem<Layer>[] {
  const box = tileBoundsAt(zoom, x, y);
  return archives.flatMap(({ bounds, url }) => {
    const path = `${url}/${zoom}/${x}/${y}.json.gz`;
    const tile = bboxIntersects(bounds, box) ? tileKeyOf(path, API_ROOT) : undefined;
    return tile ? [{ layer, piece: false, path, key: `c|${path}`, tile }] : [];
  });
}

/** In pieces where `cuts` says so, unless only whole tiles stay within the limit. Nothing when neither does. */
export function coverTiles<Layer extends string>(
  cover: Cover<Layer>,
  rangeAt: RangeAt,
  cuts: ReadonlySet<Layer>,
): TileItem<Layer>[] | undefined {
  const { maxTiles, capAt } = cover;
  const choices = cuts.size > 0 ? [cuts, new Set<Layer>()] : [cuts];
  if (!capAt || maxTiles === undefined) {
    for (const choice of choices) {
      const items = listTiles(cover, rangeAt, choice, maxTiles);
      if (items) return items;
    }
    return undefined;
  }
  const fitting = choices.find((choice) => listTiles(cover, capAt, choice, maxTiles));
  return fitting && listTiles(cover, rangeAt, fitting);
}
