// Geometries as GeoJSON writes them, in degrees.
import { isRecord } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import { type Point, type Polygon, type PolygonSet, polysHold, type Ring } from "../rings.ts";

/** Longitude, then latitude. Further items are ignored. */
export type Position = Point;

interface Shape<Type extends string, Coordinates> {
  readonly type: Type;
  readonly coordinates: Coordinates;
}
export type AreaGeometry = Shape<"Polygon", Polygon> | Shape<"MultiPolygon", PolygonSet>;
export type LineGeometry = Shape<"LineString", Ring> | Shape<"MultiLineString", readonly Ring[]>;
export type PointGeometry = Shape<"Point", Position> | Shape<"MultiPoint", readonly Position[]>;
export interface GeometryCollection {
  readonly type: "GeometryCollection";
  readonly geometries: readonly Geometry[];
}
export type Geometry = PointGeometry | LineGeometry | AreaGeometry | GeometryCollection;

/** How deep in `coordinates` the positions stand. */
export const COORD_DEPTH: ReadonlyMap<unknown, number> = new Map([
  ["Point", 0],
  ["MultiPoint", 1],
  ["LineString", 1],
  ["MultiLineString", 2],
  ["Polygon", 2],
  ["MultiPolygon", 3],
]);

export function validGeometry(value: unknown): value is Geometry {
  if (!isRecord(value)) return false;
  if (value.type === "GeometryCollection") {
    return Array.isArray(value.geometries) && value.geometries.length > 0 && value.geometries.every(validGeometry);
  }
  const depth = COORD_DEPTH.get(value.type);
  return depth !== undefined && validCoordinates(value.coordinates, depth);
}

function validCoordinates(value: unknown, depth: number): boolean {
  if (!Array.isArray(value)) return false;
  if (depth > 0) return value.length > 0 && value.every((item) => validCoordinates(item, depth - 1));
  const [lon, lat]: unknown[] = value;
  return isFiniteNumber(lon) && isFiniteNumber(lat) && Math.abs(lat) <= 90;
}

export function isArea(geometry: Geometry): geometry is AreaGeometry {
  return geometry.type === "Polygon" || geometry.type === "MultiPolygon";
}

const polygonSets = new WeakMap<AreaGeometry, PolygonSet>();

/** An area as a list of polygons: the same list for the same area, so that what is prepared for it is found again. */
export function polygonsOf(area: AreaGeometry): PolygonSet {
  if (area.type === "MultiPolygon") return area.coordinates;
  let set = polygonSets.get(area);
  if (!set) {
    set = [area.coordinates];
    polygonSets.set(area, set);
  }
  return set;
}

/** Whether an area holds the point; no other geometry does. */
export function areaHolds(geometry: Geometry, lon: number, lat: number): boolean {
  return isArea(geometry) && polysHold(polygonsOf(geometry), lon, lat);
}
