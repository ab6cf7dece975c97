// How the sample's charted objects are written down: their sources, and shapes told in metres from a place.
import type { ChartFeature, Properties } from "../../../src/data/features/feature.ts";
import type { Geometry, Position } from "../../../src/data/geojson.ts";
import { type LatLon, metresPerDegLat, metresPerDegLon } from "../../../src/geo.ts";
import { round } from "../../../src/numbers.ts";

/** The sources of the features, and who is credited with them. */
export const FEATURE_SOURCES = {
  "standin-enc": { attribution: "Imagined hydrographic office", enc: true },
  "osm-seamarks": { attribution: "Imagined open map" },
} as const;
type SourceId = keyof typeof FEATURE_SOURCES;

const listOf =
  (src: SourceId) =>
  (id: string, cls: string, geometry: Geometry, properties: Properties = {}): ChartFeature => ({
    type: "Feature",
    id,
    geometry,
    properties: { cls, src, ...properties },
  });
export const official = listOf("standin-enc");
export const open = listOf("osm-seamarks");
export const isOfficial = ({ properties }: ChartFeature): boolean => properties.src === "standin-enc";

/** East and north of a place. */
export type Metres = readonly [east: number, north: number];

export function from({ lon, lat }: LatLon, [east, north]: Metres): LatLon {
  return { lon: round(lon + east / metresPerDegLon(lat), 6), lat: round(lat + north / metresPerDegLat(lat), 6) };
}

const position = ({ lon, lat }: LatLon): Position => [lon, lat];
export const point = (place: LatLon): Geometry => ({ type: "Point", coordinates: position(place) });
export const line = (...places: readonly LatLon[]): Geometry => ({
  type: "LineString",
  coordinates: places.map(position),
});

export const lineFrom = (place: LatLon, ...bends: readonly Metres[]): Geometry =>
  line(...bends.map((bend) => from(place, bend)));

function ring(corners: readonly LatLon[]): Position[] {
  return [...corners, ...corners.slice(0, 1)].map(position);
}

export const areaFrom = (place: LatLon, ...corners: readonly Metres[]): Geometry => ({
  type: "Polygon",
  coordinates: [ring(corners.map((corner) => from(place, corner)))],
});

export function ellipse(place: LatLon, [east, north]: Metres, corners = 16): Geometry {
  const turns = Array.from({ length: corners }, (_, i) => (2 * Math.PI * i) / corners);
  return areaFrom(place, ...turns.map((turn): Metres => [east * Math.sin(turn), north * Math.cos(turn)]));
}

const GOLDEN_TURN = Math.PI * (3 - Math.sqrt(5));

/** The place of the i-th of many things that lie about a middle, each about as far from the next, and never in rows. */
export function scattered(middle: LatLon, apartM: number, i: number): LatLon {
  const out = apartM * Math.sqrt(i + 0.5);
  return from(middle, [out * Math.sin(i * GOLDEN_TURN), out * Math.cos(i * GOLDEN_TURN)]);
}
