// Geometries as GeoJSON writes them, in degrees.
import type { Point, Polygon, PolygonSet, Ring } from "../rings.ts";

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
