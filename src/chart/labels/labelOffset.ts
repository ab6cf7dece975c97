// Where a tile's label is written: so far off a point that is fixed on the chart, whatever the zoom between two tiles.
import type { GeoJsonFeature, Properties } from "../../data/features/feature.ts";
import type { Position } from "../../data/geojson.ts";
import { clamp, round } from "../../numbers.ts";
import type { LabelCandidate } from "../markTiles/labelCandidate.ts";
import { fromWorldPixels, toWorldPixels, worldSize } from "../shapes/worldPixels.ts";

/** Offsets are in sizes of the font; a picture has none, and its offset is in pixels. */
const sizeOf = ({ _size = 1 }: Properties): number => Number(_size);

/** From the label's fixed point to its middle. */
export function offsetPx(properties: Properties): { readonly dx: number; readonly dy: number } {
  const size = sizeOf(properties);
  const { _dx = 0, _dy = 0 } = properties;
  return { dx: Number(_dx) * size, dy: Number(_dy) * size };
}

/** The shorter way round the world. */
function apart(from: Position, to: Position, zoom: number): readonly [dx: number, dy: number] {
  const [fromX, fromY] = toWorldPixels(from[0], from[1], zoom);
  const [x, y] = toWorldPixels(to[0], to[1], zoom);
  const size = worldSize(zoom);
  return [x - fromX - Math.round((x - fromX) / size) * size, y - fromY];
}

/** On the screen it keeps that distance between two zooms as well. */
export function withOffset(label: LabelCandidate, zoom: number): LabelCandidate {
  const { feature, point } = label;
  if (feature.geometry.type !== "Point") return label;
  const [dx, dy] = apart(feature.geometry.coordinates, point, zoom);
  const size = sizeOf(feature.properties);
  const properties = { ...feature.properties, _dx: round(dx / size, 2), _dy: round(dy / size, 2) };
  return { ...label, feature: { ...feature, properties } };
}

/**
 * Fixed where it comes nearest to what it names. With its middle fixed it would stand farther and farther off a small
 * island, until the next zoom has it placed anew.
 */
export function fixedNear(label: LabelCandidate, named: Position, zoom: number): LabelCandidate {
  const { feature, point, width, height } = label;
  const [dx, dy] = apart(point, named, zoom);
  if ((dx === 0 && dy === 0) || feature.properties.rot !== undefined) return label;
  const [x, y] = toWorldPixels(point[0], point[1], zoom);
  const coordinates = fromWorldPixels(
    x + clamp(dx, -width / 2, width / 2),
    y + clamp(dy, -height / 2, height / 2),
    zoom,
  );
  const fixed: GeoJsonFeature = { ...feature, geometry: { type: "Point", coordinates } };
  return withOffset({ ...label, feature: fixed }, zoom);
}
