// Where the symbols of marks stand on the map: labels and signs keep clear of them.
import { boxCounter, type CountBoxes } from "../../src/chart/labels/boxCounter.ts";
import { representativePoint } from "../../src/chart/marks/annotateMark.ts";
import { sectorBoxes } from "../../src/chart/marks/lightSectors.ts";
import { markCollisionBox } from "../../src/chart/marks/markCollisionBox.ts";
import type { MarkFeature } from "../../src/chart/marks/markFeature.ts";
import { hazardSymbolZoom } from "../../src/chart/marks/symbolZoom.ts";
import { MARK_ZOOMS } from "../../src/chart/markTiles/markTileUrl.ts";
import { type PixelBox, toWorldPixels } from "../../src/chart/shapes/worldPixels.ts";
import { HAZARD_CLASSES } from "../../src/data/features/chartedHazards.ts";
import { type Geometry, isArea, type Position, polygonsOf } from "../../src/data/geojson.ts";

/** Those that have a dot before they have a symbol. */
const AID_CLASSES: ReadonlySet<string> = new Set(["buoy", "beacon", "light", "fog_signal"]);

function pointsOf({ geometry, properties }: MarkFeature): readonly Position[] {
  // A shoal or a wreck that is charted as an area has one symbol.
  if (HAZARD_CLASSES.has(properties.cls)) return [representativePoint(geometry)];
  return geometry.type === "Point"
    ? [geometry.coordinates]
    : geometry.type === "MultiPoint"
      ? geometry.coordinates
      : [];
}

/** The room that the symbols of marks take. */
export function markBoxes(marks: readonly MarkFeature[], zoom: number): PixelBox[] {
  return marks.flatMap((mark) => {
    const { properties } = mark;
    const { cls, depth, sc } = properties;
    const points = pointsOf(mark);
    // Names are the same for every boat: they keep clear of what the deepest keel may touch.
    const shownFrom = HAZARD_CLASSES.has(cls)
      ? hazardSymbolZoom({ lat: points[0]?.[1] ?? 0, depth, sc }, Number.POSITIVE_INFINITY)
      : (properties._sz ?? 0);
    const isDot = shownFrom > zoom;
    if (isDot && !HAZARD_CLASSES.has(cls) && !AID_CLASSES.has(cls)) return [];
    const { hw, hh, dy } = isDot ? { hw: 5, hh: 5, dy: 0 } : markCollisionBox(properties, zoom);
    const sectors = isDot ? [] : sectorBoxes(properties.sec, properties._rpx0, zoom);
    return points.flatMap(([lon, lat]) => {
      const [x, y] = toWorldPixels(lon, lat, zoom);
      return [{ x, y: y + dy, hw, hh }, ...sectors.map((box) => ({ ...box, x: x + box.x, y: y + box.y }))];
    });
  });
}

/** Along the piers and pontoons of a harbour, as the map draws them, where they come near to some areas. */
export function structureBoxes(marks: readonly MarkFeature[], areas: readonly PixelBox[], zoom: number): PixelBox[] {
  if (zoom < MARK_ZOOMS.structures || areas.length === 0) return [];
  const near = boxCounter(areas, zoom);
  const boxes: PixelBox[] = [];
  for (const { geometry, properties } of marks) {
    if (properties.cls !== "structure") continue;
    for (const line of linesOf(geometry)) {
      const points = line.map(([lon, lat]) => toWorldPixels(lon, lat, zoom));
      for (let i = 1; i < points.length; i += 1) addAlong(boxes, points[i - 1] as Pixel, points[i] as Pixel, near);
    }
  }
  return boxes;
}

function linesOf(geometry: Geometry): readonly (readonly Position[])[] {
  if (isArea(geometry)) return polygonsOf(geometry).flat();
  if (geometry.type === "LineString") return [geometry.coordinates];
  return geometry.type === "MultiLineString" ? geometry.coordinates : [];
}

type Pixel = readonly [x: number, y: number];
const LINE = { half: 4, every: 8 } as const;

function addAlong(boxes: PixelBox[], [fromX, fromY]: Pixel, [toX, toY]: Pixel, near: CountBoxes): void {
  const [dx, dy] = [toX - fromX, toY - fromY];
  const around = { hw: Math.abs(dx) / 2 + LINE.half, hh: Math.abs(dy) / 2 + LINE.half };
  if (near({ x: fromX + dx / 2, y: fromY + dy / 2, ...around }, 1) === 0) return;
  const steps = Math.max(1, Math.ceil(Math.hypot(dx, dy) / LINE.every));
  for (let step = 0; step <= steps; step += 1) {
    const part = step / steps;
    boxes.push({ x: fromX + dx * part, y: fromY + dy * part, hw: LINE.half, hh: LINE.half });
  }
}
