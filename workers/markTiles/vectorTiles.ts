// Cuts features into the map's vector tiles and writes these down.
import { fromGeojsonVt } from "@maplibre/vt-pbf";
import GeoJsonVt from "geojson-vt";
import type { MarkTileRequest } from "../../src/chart/markTiles/markTileUrl.ts";
import { MARK_ZOOMS } from "../../src/chart/markTiles/markTileUrl.ts";
import type { GeoJsonFeature, Properties } from "../../src/data/features/feature.ts";
import { mercX, mercY } from "../../src/geo.ts";

const EXTENT = 4096;
/** So far beyond its edges a tile holds lines and areas. */
const BUFFER = 64;
const VERSION = 2;

export type TilePlaceAt = Pick<MarkTileRequest, "z" | "x" | "y">;
export type VectorTileBytes = Uint8Array<ArrayBuffer>;
type Slice = Parameters<typeof fromGeojsonVt>[0][string];

/** Slices its features into the tiles of any zoom. */
export interface TileIndex {
  tileAt(place: TilePlaceAt): Slice | null;
}

/** A whole number that takes more than 64 bits could not be written, and the tile with it. */
const isTag = (value: unknown): boolean =>
  typeof value === "string" ||
  typeof value === "boolean" ||
  (Number.isFinite(value) && (Number.isSafeInteger(value) || !Number.isInteger(value)));

/**
 * A vector tile holds numbers, texts and truths alone, and whole numbers as ids: what else a property holds is left out,
 * and the id goes along as `id`.
 */
function tagsOf({ id, properties }: GeoJsonFeature): Properties {
  const tags: Properties = {};
  for (const [name, value] of Object.entries(properties)) {
    if (isTag(value)) tags[name] = value;
  }
  if (id !== undefined) tags.id = id;
  return tags;
}

export function indexFeatures(features: readonly GeoJsonFeature[], tolerance = 3): TileIndex {
  const collection = {
    type: "FeatureCollection" as const,
    features: features.map((feature) => ({
      type: "Feature" as const,
      properties: tagsOf(feature),
      geometry: feature.geometry,
    })),
  };
  const index = new GeoJsonVt(collection as ConstructorParameters<typeof GeoJsonVt>[0], {
    maxZoom: MARK_ZOOMS.marksMax,
    // Deeper tiles are cut when they are asked for.
    indexMaxZoom: 4,
    extent: EXTENT,
    buffer: BUFFER,
    tolerance,
  });
  return { tileAt: ({ z, x, y }) => index.getTile(z, x, y) as Slice | null };
}

const encode = (layers: Readonly<Record<string, Slice>>): VectorTileBytes =>
  fromGeojsonVt({ ...layers }, { version: VERSION, extent: EXTENT }).slice();

export const encodeSlice = (layer: string, slice: Slice | null): VectorTileBytes =>
  encode({ [layer]: slice ?? { features: [] } });

/** As `_cp` tells it: an official chart draws them too. */
export const withTwins = (slice: Slice | null, ids: ReadonlySet<unknown>): Slice | null =>
  slice && {
    ...slice,
    features: slice.features.map((feature) =>
      ids.has(feature.tags?.id) ? { ...feature, tags: { ...feature.tags, _cp: 1 } } : feature,
    ),
  };

/** Points are written where they lie, also beyond the tile's edges: whoever chose them knows why. */
export function encodePoints(
  layers: Readonly<Record<string, readonly GeoJsonFeature[]>>,
  place: TilePlaceAt,
): VectorTileBytes {
  return encode(Object.fromEntries(Object.entries(layers).map(([name, features]) => [name, placed(features, place)])));
}

function placed(features: readonly GeoJsonFeature[], { z, x, y }: TilePlaceAt): Slice {
  const side = 2 ** z;
  return {
    features: features.flatMap((feature) => {
      if (feature.geometry.type !== "Point") return [];
      const [lon, lat] = feature.geometry.coordinates;
      // The nearest copy of the world.
      const column = mercX(lon) * side - x;
      const within = column - Math.round((column - 0.5) / side) * side;
      // Rounded up, a point at the far edge would belong to the next tile, which does not have it.
      const at: [number, number] = [Math.floor(within * EXTENT), Math.floor((mercY(lat) * side - y) * EXTENT)];
      return [{ type: 1 as const, tags: tagsOf(feature), geometry: [at] }];
    }),
  };
}
