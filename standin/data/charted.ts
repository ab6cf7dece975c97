// What the charts of the area show: marks, hazards, the pier and the cable, and towns and roads ashore.

import { utf8 } from "../../src/bytes.ts";
import type { TilePlace } from "../../src/data/blocks/tileKey.ts";
import { featureBbox } from "../../src/data/features/chartedHazards.ts";
import type { ChartFeature, Properties } from "../../src/data/features/feature.ts";
import type { Geometry, Position } from "../../src/data/geojson.ts";
import { bboxIntersects, type LatLon, metresPerDegLat, metresPerDegLon, tileBoundsAt } from "../../src/geo.ts";
import { round } from "../../src/numbers.ts";
import { AREA_TILE, OBJECTS } from "./area.ts";
import { encodeFeatures } from "./encoders/featuresEncoder.ts";
import type { TileSource } from "./tileSource.ts";

/** The sources of the features, and who is credited with them. */
export const FEATURE_SOURCES = {
  "standin-enc": { attribution: "Imagined hydrographic office", enc: true },
  "osm-seamarks": { attribution: "Imagined open map" },
} as const;
type SourceId = keyof typeof FEATURE_SOURCES;

/** The zoom at which features are published whole, and that of the pieces. */
export const FEATURES_ZOOM = 8;
export const PIECES_ZOOM = 11;
export const FEATURES_TILE: TilePlace = [FEATURES_ZOOM, AREA_TILE[1] >> 1, AREA_TILE[2] >> 1];

const at = ({ lon, lat }: LatLon): Position => [lon, lat];
const point = (place: LatLon): Geometry => ({ type: "Point", coordinates: at(place) });
const line = (...coordinates: readonly Position[]): Geometry => ({ type: "LineString", coordinates });

function ellipse({ lon, lat }: LatLon, [east, north]: readonly [number, number]): Geometry {
  const ring = Array.from({ length: 17 }, (_, i): Position => {
    const angle = ((i % 16) / 8) * Math.PI;
    const dLon = (east * Math.sin(angle)) / metresPerDegLon(lat);
    return [round(lon + dLon, 6), round(lat + (north * Math.cos(angle)) / metresPerDegLat(lat), 6)];
  });
  return { type: "Polygon", coordinates: [ring] };
}

const listOf =
  (src: SourceId) =>
  (id: string, cls: string, geometry: Geometry, properties: Properties = {}): ChartFeature => ({
    type: "Feature",
    id,
    geometry,
    properties: { cls, src, ...properties },
  });
const official = listOf("standin-enc");
const open = listOf("osm-seamarks");

const pierHead: LatLon = { lon: -29.9835, lat: 46.83 };

// Water levels are codes: 3 always under water, 4 covers and uncovers, 5 awash. Quality 6 is a least known depth.
// Sectors are "from-to:colour", in degrees from seaward, with ";" between them.

const OFFICIAL = [
  official("port-1", "buoy", point(OBJECTS.portMark), {
    cat: "lateral_port",
    iala: "A",
    name: OBJECTS.portMark.name,
    sc: 45000,
    lch: "Fl(2)",
    lcol: "R",
    lp: 10,
    lr: 3,
  }),
  official("starboard-1", "buoy", point(OBJECTS.starboardMark), {
    cat: "lateral_starboard",
    iala: "A",
    name: OBJECTS.starboardMark.name,
    sc: 45000,
    lch: "Fl",
    lcol: "G",
    lp: 3,
    lr: 3,
  }),
  official("tar-rock", "rock", point(OBJECTS.tarRock), {
    cat: "awash",
    name: OBJECTS.tarRock.name,
    depth: 0,
    wl: 5,
    q: 6,
    sc: 22000,
  }),
  official("pier", "structure", line([-29.9802, 46.83], at(pierHead)), { cat: "pier", name: "West Pier", width: 4 }),
  // The beacon and its light stand at one place: readers make one mark of them.
  official("pier-beacon", "beacon", point(pierHead), { cat: "special", iala: "A", name: "Pier Head" }),
  official("pier-light", "light", point(pierHead), { lch: "Iso", lcol: "Y", lp: 4, lh: 5, lr: 2 }),
  official("anchorage", "anchorage", point(OBJECTS.westBay), { name: OBJECTS.westBay.name, desc: "Sand" }),
];

const OPEN = [
  // The official chart has this one too, some metres away.
  open("node/1", "buoy", point({ lon: OBJECTS.portMark.lon + 0.0001, lat: OBJECTS.portMark.lat }), {
    cat: "lateral_port",
    iala: "A",
    name: OBJECTS.portMark.name,
  }),
  open("node/2", "buoy", point(OBJECTS.safeWaterMark), {
    cat: "safe_water",
    iala: "A",
    name: OBJECTS.safeWaterMark.name,
    lch: "LFl",
    lcol: "W",
    lp: 10,
    lr: 5,
  }),
  open("node/3", "buoy", point(OBJECTS.ledgeMark), {
    cat: "cardinal_south",
    iala: "A",
    name: OBJECTS.ledgeMark.name,
    lch: "Q(6)+LFl",
    lcol: "W",
    lp: 15,
    lr: 5,
  }),
  open("node/4", "light", point(OBJECTS.skerrow), {
    name: OBJECTS.skerrow.name,
    lch: "Fl(3)",
    lcol: "W,R,G",
    lp: 15,
    lh: 18,
    lr: 12,
    lrm: 9,
    sec: "20-170:W;170-250:R;250-20:G",
  }),
  open("node/5", "wreck", point(OBJECTS.wreck), { cat: "dangerous", name: OBJECTS.wreck.name, depth: 6, wl: 3 }),
  open("way/6", "reef", ellipse(OBJECTS.gullRocks, OBJECTS.gullRocks.ground.radiiM), {
    name: OBJECTS.gullRocks.name,
    depth: -1.5,
    wl: 4,
  }),
  open("way/7", "cable", line([-29.95, 46.81], [-29.88, 46.785], [-29.815, 46.762]), { cat: "power", noAnchor: true }),
];

const ASHORE = [
  open("way/8", "road", line([-29.9802, 46.83], [-29.968, 46.832], [-29.965, 46.85]), { rank: 2 }),
  open("way/9", "built_up", ellipse({ lon: -29.974, lat: 46.831 }, [350, 250])),
  open("node/10", "landmark", point({ lon: -29.965, lat: 46.832 }), { cat: "church", name: "St Hollin" }),
];

/** A feature that meets several pieces stands in each of them, whole. */
function piecesOf(features: readonly ChartFeature[]) {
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

const marks = (layer: string, cadence: TileSource["cadence"], features: readonly ChartFeature[]): TileSource => ({
  key: `features/v1/c/${layer}`,
  cadence,
  codec: "bytes",
  type: "fbin",
  tiles: [{ place: FEATURES_TILE, bytes: encodeFeatures(features) }, ...piecesOf(features)],
});

/** Tiles of features as text. */
export const textTile = (key: string, features: readonly unknown[]): TileSource => ({
  key,
  cadence: "osm",
  codec: "bytes",
  type: "json",
  tiles: [{ place: FEATURES_TILE, bytes: utf8(JSON.stringify({ type: "FeatureCollection", features })) }],
});

export const chartedSources = (): TileSource[] => [
  marks("official", "ground", OFFICIAL),
  marks("osm", "osm", OPEN),
  textTile("features/v1/c/land", ASHORE),
];
