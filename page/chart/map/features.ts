// Shapes of the overlays as the map's sources take them.
import type { Feature, Geometry, LineString, Point, Polygon, Position } from "geojson";
import { type LatLon, offsetMetres } from "../../../src/geo.ts";

type Properties = Readonly<Record<string, unknown>>;

const CORNERS = 96;

/** A closed ring of positions at one distance. */
export function circleRing(middle: LatLon, radiusM: number): Position[] {
  const ring = Array.from({ length: CORNERS }, (_, i): Position => {
    const angle = (2 * Math.PI * i) / CORNERS;
    const { lon, lat } = offsetMetres(middle, radiusM * Math.sin(angle), radiusM * Math.cos(angle));
    return [lon, lat];
  });
  const [first] = ring;
  return first ? [...ring, first] : ring;
}

const feature = <Shape extends Geometry>(geometry: Shape, properties: Properties): Feature<Shape> => ({
  type: "Feature",
  properties,
  geometry,
});

export const pointFeature = ({ lon, lat }: LatLon, properties: Properties = {}): Feature<Point> =>
  feature({ type: "Point", coordinates: [lon, lat] }, properties);

export const lineFeature = (coordinates: Position[], properties: Properties = {}): Feature<LineString> =>
  feature({ type: "LineString", coordinates }, properties);

/** `ring` is closed. */
export const polygonFeature = (ring: Position[], properties: Properties = {}): Feature<Polygon> =>
  feature({ type: "Polygon", coordinates: [ring] }, properties);

export const circleFeature = (middle: LatLon, radiusM: number, properties: Properties = {}): Feature<Polygon> =>
  polygonFeature(circleRing(middle, radiusM), properties);
