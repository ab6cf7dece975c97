// The charted objects as a release publishes them: whole, in pieces for a closer look, and as dots for a wider one.
import { utf8 } from "../../../src/bytes.ts";
import type { TilePlace } from "../../../src/data/blocks/tileKey.ts";
import { featureBbox } from "../../../src/data/features/chartedHazards.ts";
import type { ChartFeature } from "../../../src/data/features/feature.ts";
import type { FeaturesLayer } from "../../../src/data/features/featuresProduct.ts";
import { bboxIntersects, tileBoundsAt } from "../../../src/geo.ts";
import { AREA_TILE } from "../area.ts";
import { encodeFeatures } from "../encoders/featuresEncoder.ts";
import type { PlacedTile, TileSource } from "../tileSource.ts";
import { OFFICIAL_AREAS, OPEN_AREAS } from "./areas.ts";
import { ASHORE } from "./ashore.ts";
import { dotsOf } from "./dots.ts";
import { OFFICIAL_MARKS, OPEN_MARKS } from "./marks.ts";

/** The zoom at which each layer is published whole. */
export const LAYER_ZOOMS: Readonly<Record<FeaturesLayer, number>> = {
  ...{ official: 8, osm: 8, land: 8 },
  ...{ "dots-official": 5, "dots-osm": 5, "limits-official": 5, "limits-osm": 5 },
  ...{ "dotsfar-official": 2, "dotsfar-osm": 2 },
};
export const FEATURES_ZOOM = LAYER_ZOOMS.official;
/** The zoom of the pieces that marks are cut into as well. */
export const PIECES_ZOOM = 11;

/** The tile above the area. */
export function tileOver(zoom: number): TilePlace {
  const [z, x, y] = AREA_TILE;
  return [zoom, x >> (z - zoom), y >> (z - zoom)];
}
export const FEATURES_TILE = tileOver(FEATURES_ZOOM);

/** A feature that meets several pieces stands in each of them, whole. */
function piecesOf(features: readonly ChartFeature[]): PlacedTile[] {
  const [z, ax, ay] = AREA_TILE;
  const side = 2 ** (PIECES_ZOOM - z);
  return Array.from({ length: side * side }, (_, i): TilePlace => {
    return [PIECES_ZOOM, ax * side + (i % side), ay * side + Math.floor(i / side)];
  }).flatMap((place) => {
    const within = features.filter((feature) => bboxIntersects(tileBoundsAt(...place), aroundOf(feature)));
    return within.length > 0 ? [{ place, bytes: encodeFeatures(within) }] : [];
  });
}

/** A point's box has no size and would meet nothing. */
function aroundOf(feature: ChartFeature) {
  const [west, south, east, north] = featureBbox(feature);
  return [west - 1e-9, south - 1e-9, east + 1e-9, north + 1e-9] as const;
}

function layerOf(
  layer: FeaturesLayer,
  cadence: TileSource["cadence"],
  features: readonly ChartFeature[],
  pieces: readonly PlacedTile[] = [],
): TileSource {
  const whole = { place: tileOver(LAYER_ZOOMS[layer]), bytes: encodeFeatures(features) };
  return { key: `features/v1/c/${layer}`, cadence, codec: "bytes", type: "fbin", tiles: [whole, ...pieces] };
}

/** Tiles of features as text. */
export const textTile = (key: string, features: readonly unknown[]): TileSource => ({
  key,
  cadence: "osm",
  codec: "bytes",
  type: "json",
  tiles: [{ place: FEATURES_TILE, bytes: utf8(JSON.stringify({ type: "FeatureCollection", features })) }],
});

const isArea = ({ geometry }: ChartFeature): boolean => geometry.type === "Polygon";
/** Marks within this distance share a dot. */
const DOT_M = { near: 2500, far: 20_000 } as const;

export function chartedSources(): TileSource[] {
  const layersOf = (id: "official" | "osm", cadence: TileSource["cadence"], features: readonly ChartFeature[]) => [
    layerOf(id, cadence, features, piecesOf(features)),
    layerOf(`dots-${id}`, cadence, dotsOf(features, DOT_M.near)),
    layerOf(`dotsfar-${id}`, cadence, dotsOf(features, DOT_M.far)),
    layerOf(`limits-${id}`, cadence, features.filter(isArea)),
  ];
  return [
    ...layersOf("official", "ground", [...OFFICIAL_MARKS, ...OFFICIAL_AREAS]),
    ...layersOf("osm", "osm", [...OPEN_MARKS, ...OPEN_AREAS]),
    textTile("features/v1/c/land", ASHORE),
  ];
}
