// Charted areas, structures and lanes that a swinging boat stays clear of, as rings and lines.

import type { MarkFeatures } from "../../data/features/chartedHazards.ts";
import type { ChartFeature } from "../../data/features/feature.ts";
import type { Geometry } from "../../data/geojson.ts";
import { deltaLon, metresPerDegLat, metresPerDegLon } from "../../geo.ts";
import { t } from "../../i18n/index.ts";
import { type Point, pointInRing, type Ring } from "../../rings.ts";
import { structureName, structureWidthM } from "./structureKinds.ts";

/**
 * Rings are measured as areas, where being inside counts as distance 0, and lines as bare paths
 * with a buffer around them. A geometry collection can fill both.
 */
export interface Shapes {
  /** Outer rings, of longitudes and latitudes. */
  readonly rings: readonly Ring[];
  /** A single point is a line from it to itself. */
  readonly lines: readonly Ring[];
}

export interface AreaObstacle extends Shapes {
  /** How far from its lines a boat must stay. */
  readonly bufferM: number;
  readonly cls: string;
  /** Its name, and its category: structures and lanes only. */
  readonly label?: string;
  readonly cat?: string;
}

const CABLE_BUFFER_M = 30;
const AREA_BUFFER_M = 10;

/**
 * Only the first ring of a polygon is kept, so its holes count as part of the area. A polygon
 * without rings gives an empty list, because slice takes nothing from an empty array.
 */
export function collectShapes(geometry: Geometry): Shapes {
  switch (geometry.type) {
    case "Polygon":
      return { rings: geometry.coordinates.slice(0, 1), lines: [] };
    case "MultiPolygon":
      return { rings: geometry.coordinates.flatMap((rings) => rings.slice(0, 1)), lines: [] };
    case "LineString":
      return { rings: [], lines: [geometry.coordinates] };
    case "MultiLineString":
      return { rings: [], lines: geometry.coordinates };
    case "Point":
      return { rings: [], lines: [[geometry.coordinates, geometry.coordinates]] };
    case "GeometryCollection": {
      const parts = geometry.geometries.map(collectShapes);
      return { rings: parts.flatMap(({ rings }) => rings), lines: parts.flatMap(({ lines }) => lines) };
    }
    // Shapes not named above, such as MultiPoint, give nothing, and obstaclesOf then drops the
    // feature.
    default:
      return { rings: [], lines: [] };
  }
}

type Facts = Omit<AreaObstacle, keyof Shapes>;

/** Of every feature that has facts and a shape, official ones first. */
function obstaclesOf(
  { official, osm }: MarkFeatures,
  factsOf: (feature: ChartFeature) => Facts | null,
): AreaObstacle[] {
  return [...official, ...osm].flatMap((feature) => {
    const facts = factsOf(feature);
    if (!facts) return [];
    const shapes = collectShapes(feature.geometry);
    return shapes.rings.length + shapes.lines.length > 0 ? [{ ...shapes, ...facts }] : [];
  });
}

export function noAnchorAreas(features: MarkFeatures): AreaObstacle[] {
  // structureDistanceM takes the buffer from lines only, so for a ring the value chosen here does
  // not change that distance.
  return obstaclesOf(features, ({ properties: { cls, noAnchor } }) =>
    noAnchor ? { cls, bufferM: cls === "cable" || cls === "pipeline" ? CABLE_BUFFER_M : AREA_BUFFER_M } : null,
  );
}

export function structuresAndLanes(features: MarkFeatures): AreaObstacle[] {
  // Null leaves the feature out, so classes other than these three never become obstacles here.
  return obstaclesOf(features, ({ properties }) => {
    const { cls, cat } = properties;
    if (cls === "fairway") return { cls, bufferM: 0, label: t("data.lane.fairway") };
    if (cls === "tss_lane") return { cls, bufferM: 0, label: t("data.lane.tss") };
    if (cls !== "structure") return null;
    // The line is taken as the middle of the structure, so half the width lies on either side: 6 m
    // wide gives a buffer of 3 m.
    return {
      cls,
      bufferM: structureWidthM(properties) / 2,
      label: structureName(cat),
      ...(typeof cat === "string" && { cat }),
    };
  });
}

/** From the origin to the segment. */
function segmentDistance([ax, ay]: Point, [bx, by]: Point): number {
  const [dx, dy] = [bx - ax, by - ay];
  const length2 = dx * dx + dy * dy;
  // The nearest point as a share of the segment, held between its ends. From (3, -4) to (3, 8) it
  // is 48 / 144, the point (3, 0), 3 m away. Without the zero test, a segment of no length would
  // give 0 / 0, and NaN would spread through every later minimum.
  const along = length2 === 0 ? 0 : Math.min(1, Math.max(0, -(ax * dx + ay * dy) / length2));
  return Math.hypot(ax + along * dx, ay + along * dy);
}

function lineDistance(line: Ring): number {
  let least = Number.POSITIVE_INFINITY;
  // Starting at the first point measures it against itself, so a line of one point still has a
  // distance. An empty line stays at infinity.
  let from = line[0];
  for (const to of line) {
    if (from) least = Math.min(least, segmentDistance(from, to));
    from = to;
  }
  return least;
}

/** From the place to the obstacle's edge; 0 inside it. */
export function structureDistanceM(
  { rings, lines, bufferM }: Shapes & Pick<AreaObstacle, "bufferM">,
  lon: number,
  lat: number,
): number {
  const perLon = metresPerDegLon(lat);
  const perLat = metresPerDegLat(lat);
  const local = (line: Ring) => line.map(([x, y]): Point => [deltaLon(lon, x) * perLon, (y - lat) * perLat]);
  let least = Number.POSITIVE_INFINITY;
  for (const ring of rings) {
    const around = local(ring);
    if (pointInRing(0, 0, around)) return 0;
    // The first point is added again to close the ring. If it is closed already, this adds only a
    // segment of no length.
    least = Math.min(least, lineDistance([...around, ...around.slice(0, 1)]));
  }
  for (const line of lines) least = Math.min(least, lineDistance(local(line)) - bufferM);
  return Math.max(0, least);
}
