// Where the symbols of marks stand on the map: labels and signs keep clear of them.
import { sectorBoxes } from "../../src/chart/marks/lightSectors.ts";
import { markCollisionBox } from "../../src/chart/marks/markCollisionBox.ts";
import type { MarkFeature } from "../../src/chart/marks/markFeature.ts";
import { MARK_ZOOMS } from "../../src/chart/markTiles/markTileUrl.ts";
import { type PixelBox, toWorldPixels } from "../../src/chart/shapes/worldPixels.ts";
import { HAZARD_CLASSES } from "../../src/data/features/chartedHazards.ts";
import { type Geometry, isArea, type Position, polygonsOf } from "../../src/data/geojson.ts";

/** Those that have a dot before they have a symbol. */
const AID_CLASSES: ReadonlySet<string> = new Set(["buoy", "beacon", "light", "fog_signal"]);

/** The room that the symbols of marks take. */
export function markBoxes(marks: readonly MarkFeature[], zoom: number): PixelBox[] {
  return marks.flatMap(({ geometry, properties }) => {
    const points: readonly Position[] =
      geometry.type === "Point" ? [geometry.coordinates] : geometry.type === "MultiPoint" ? geometry.coordinates : [];
    const isDot = (properties._sz ?? 0) > zoom;
    if (isDot && !HAZARD_CLASSES.has(properties.cls) && !AID_CLASSES.has(properties.cls)) return [];
    const { hw, hh, dy } = isDot ? { hw: 5, hh: 5, dy: 0 } : markCollisionBox(properties, zoom);
    const sectors = isDot ? [] : sectorBoxes(properties.sec, properties._rpx0, zoom);
    return points.flatMap(([lon, lat]) => {
      const [x, y] = toWorldPixels(lon, lat, zoom);
      return [{ x, y: y + dy, hw, hh }, ...sectors.map((box) => ({ ...box, x: x + box.x, y: y + box.y }))];
    });
  });
}

/** Along the piers and pontoons of a harbour, as the map draws them. */
export function structureBoxes(marks: readonly MarkFeature[], zoom: number): PixelBox[] {
  if (zoom < MARK_ZOOMS.structures) return [];
  return marks.flatMap(({ geometry, properties }) =>
    properties.cls === "structure" ? linesOf(geometry).flatMap((line) => boxesAlong(line, zoom)) : [],
  );
}

function linesOf(geometry: Geometry): readonly (readonly Position[])[] {
  if (isArea(geometry)) return polygonsOf(geometry).flat();
  if (geometry.type === "LineString") return [geometry.coordinates];
  return geometry.type === "MultiLineString" ? geometry.coordinates : [];
}

const LINE = { half: 4, every: 8 } as const;

function boxesAlong(line: readonly Position[], zoom: number): PixelBox[] {
  const points = line.map(([lon, lat]) => toWorldPixels(lon, lat, zoom));
  return points.slice(1).flatMap(([toX, toY], i) => {
    const [x, y] = points[i] as readonly [number, number];
    const steps = Math.max(1, Math.ceil(Math.hypot(toX - x, toY - y) / LINE.every));
    return Array.from({ length: steps + 1 }, (_, step) => {
      const part = step / steps;
      return { x: x + (toX - x) * part, y: y + (toY - y) * part, hw: LINE.half, hh: LINE.half };
    });
  });
}
