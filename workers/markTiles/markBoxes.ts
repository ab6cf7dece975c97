// Where the symbols of marks stand on the map: labels and signs keep clear of them.
import { boxCounter } from "../../src/chart/labels/boxCounter.ts";
import { representativePoint } from "../../src/chart/marks/annotateMark.ts";
import { sectorBoxes } from "../../src/chart/marks/lightSectors.ts";
import { markCollisionBox } from "../../src/chart/marks/markCollisionBox.ts";
import type { MarkFeature } from "../../src/chart/marks/markFeature.ts";
import { hazardSymbolZoom } from "../../src/chart/marks/symbolZoom.ts";
import { MARK_ZOOMS } from "../../src/chart/markTiles/markTileUrl.ts";
import { LINE_CLASSES, limitFormOf } from "../../src/chart/shapes/limitForms.ts";
import { type PixelBox, toWorldPixels, worldSize, xDistance } from "../../src/chart/shapes/worldPixels.ts";
import { HAZARD_CLASSES } from "../../src/data/features/chartedHazards.ts";
import { isArea, type Position, polygonsOf } from "../../src/data/geojson.ts";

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

/** Along piers, cables, leading lines and limits, as the map draws them, where they come near to some areas. */
export function lineBoxes(marks: readonly MarkFeature[], areas: readonly PixelBox[], zoom: number): PixelBox[] {
  if (areas.length === 0) return [];
  const near = boxCounter(areas, zoom);
  const all = around(areas);
  const size = worldSize(zoom);
  const boxes: PixelBox[] = [];
  const addAlong = (from: Pixel, to: Pixel): void => {
    const [dx, dy] = [to[0] - from[0], to[1] - from[1]];
    const middle = [from[0] + dx / 2, from[1] + dy / 2] as const;
    const [x, y] = middle;
    const box = { x, y, hw: Math.abs(dx) / 2 + LINE.half, hh: Math.abs(dy) / 2 + LINE.half };
    if (Math.abs(y - all.y) >= box.hh + all.hh || xDistance(x, all.x, size) >= box.hw + all.hw) return;
    const length = Math.hypot(dx, dy);
    if (length > LINE.longest) {
      // A cable may cross an ocean.
      addAlong(from, middle);
      addAlong(middle, to);
      return;
    }
    if (near(box, 1) === 0) return;
    const steps = Math.max(1, Math.ceil(length / LINE.every));
    for (let step = 0; step <= steps; step += 1) {
      const part = step / steps;
      boxes.push({ x: from[0] + dx * part, y: from[1] + dy * part, hw: LINE.half, hh: LINE.half });
    }
  };
  for (const mark of marks) {
    for (const line of linesOf(mark, zoom)) {
      const points = line.map(([lon, lat]) => toWorldPixels(lon, lat, zoom));
      for (let i = 1; i < points.length; i += 1) addAlong(points[i - 1] as Pixel, points[i] as Pixel);
    }
  }
  return boxes;
}

function linesOf({ geometry, properties }: MarkFeature, zoom: number): readonly (readonly Position[])[] {
  const isStructure = properties.cls === "structure";
  if ((isStructure ? MARK_ZOOMS.structures : (properties._sz ?? 0)) > zoom) return [];
  if (isArea(geometry)) return isStructure || limitFormOf(properties) !== null ? polygonsOf(geometry).flat() : [];
  if (!isStructure && !LINE_CLASSES.includes(properties.cls)) return [];
  if (geometry.type === "LineString") return [geometry.coordinates];
  return geometry.type === "MultiLineString" ? geometry.coordinates : [];
}

export type Pixel = readonly [x: number, y: number];
const LINE = { half: 3, every: 6, longest: 256 } as const;

/** One box about all of them. */
export function around(boxes: readonly PixelBox[]): PixelBox {
  let [left, right, top, bottom] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const { x, y, hw, hh } of boxes) {
    left = Math.min(left, x - hw);
    right = Math.max(right, x + hw);
    top = Math.min(top, y - hh);
    bottom = Math.max(bottom, y + hh);
  }
  return { x: (left + right) / 2, y: (top + bottom) / 2, hw: (right - left) / 2, hh: (bottom - top) / 2 };
}
