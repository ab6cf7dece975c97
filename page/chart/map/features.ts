// Shapes of the overlays as the map's sources take them, and the filters by which layers pick them.
import type { Feature, Geometry, LineString, Point, Polygon, Position } from "geojson";
import { deltaLon, type LatLon, offsetMetres } from "../../../src/geo.ts";

type Properties = Readonly<Record<string, unknown>>;
/** A place, or its longitude and latitude. */
type Corner = LatLon | readonly number[];

const CORNERS = 96;

const circleRing = (middle: LatLon, radiusM: number): LatLon[] =>
  Array.from({ length: CORNERS }, (_, i) => {
    const angle = (2 * Math.PI * i) / CORNERS;
    return offsetMetres(middle, radiusM * Math.sin(angle), radiusM * Math.cos(angle));
  });

const feature = <Shape extends Geometry>(geometry: Shape, properties: Properties): Feature<Shape> => ({
  type: "Feature",
  properties,
  geometry,
});

const positionOf = (corner: Corner): Position => ("lat" in corner ? [corner.lon, corner.lat] : [...corner]);

/** Each corner lies beside the one before: over the 180° line none goes round the world. */
function positionsOf(corners: readonly Corner[]): Position[] {
  let before: number | undefined;
  return corners.map((corner) => {
    const [lon = 0, ...rest] = positionOf(corner);
    before = before === undefined || Math.abs(lon - before) <= 180 ? lon : before + deltaLon(before, lon);
    return [before, ...rest];
  });
}

export const pointFeature = ({ lon, lat }: LatLon, properties: Properties = {}): Feature<Point> =>
  feature({ type: "Point", coordinates: [lon, lat] }, properties);

export const lineFeature = (corners: readonly Corner[], properties: Properties = {}): Feature<LineString> =>
  feature({ type: "LineString", coordinates: positionsOf(corners) }, properties);

/** Closes the ring. */
export const polygonFeature = (corners: readonly Corner[], properties: Properties = {}): Feature<Polygon> =>
  feature({ type: "Polygon", coordinates: [positionsOf([...corners, ...corners.slice(0, 1)])] }, properties);

export const circleFeature = (middle: LatLon, radiusM: number, properties: Properties = {}): Feature<Polygon> =>
  polygonFeature(circleRing(middle, radiusM), properties);

/** Of a feature's own `kind`. */
export const kindIs = (kind: string): ["==", ["get", "kind"], string] => ["==", ["get", "kind"], kind];

export const shapeIs = (shape: "Point" | "LineString" | "Polygon"): ["==", ["geometry-type"], string] => [
  "==",
  ["geometry-type"],
  shape,
];
