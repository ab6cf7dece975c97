// The stretches of leading lines and tracks along which the map writes their bearing: it would stand on no mark.
import type { MarkFeature } from "../../src/chart/marks/markFeature.ts";
import { MARK_ZOOMS } from "../../src/chart/markTiles/markTileUrl.ts";
import {
  fromWorldPixels,
  type PixelBox,
  toWorldPixels,
  worldSize,
  xDistance,
} from "../../src/chart/shapes/worldPixels.ts";
import type { GeoJsonFeature } from "../../src/data/features/feature.ts";
import type { Geometry, Position } from "../../src/data/geojson.ts";
import { around, markBoxes, type Pixel } from "./markBoxes.ts";

/** From the line to the far side of the words: on which side of it they are upright, the map knows. */
const REACH_PX = 13;
const AIR_PX = 2;

/**
 * Each clear stretch becomes a line feature of its own, so one track may yield several or none.
 * The mark boxes are made once and shared by the lines, and not at all when no line has a bearing
 * to write.
 */
export function bearingStretches(
  lines: readonly MarkFeature[],
  marks: readonly MarkFeature[],
  zoom: number,
): GeoJsonFeature[] {
  if (zoom < MARK_ZOOMS.bearings) return [];
  const told = lines.filter(({ properties }) => properties._brg !== undefined);
  if (told.length === 0) return [];
  const boxes = markBoxes(marks, zoom);
  return told.flatMap(({ geometry, properties: { _brg, _ne } }) =>
    linesOf(geometry)
      .flatMap((line) => clearStretches(line, boxes, zoom))
      .map((coordinates) => ({
        type: "Feature",
        geometry: { type: "LineString", coordinates },
        properties: { along: _brg, ...(_ne && { _ne }) },
      })),
  );
}

function linesOf(geometry: Geometry): readonly (readonly Position[])[] {
  if (geometry.type === "LineString") return [geometry.coordinates];
  return geometry.type === "MultiLineString" ? geometry.coordinates : [];
}

function clearStretches(line: readonly Position[], boxes: readonly PixelBox[], zoom: number): Position[][] {
  const size = worldSize(zoom);
  const points = line.map(([lon, lat]) => toWorldPixels(lon, lat, zoom));
  // A coarse sieve: marks away from the box about the whole line are dropped once, before the legs
  // are tested one by one.
  const all = around(points.map(([x, y]) => ({ x, y, hw: REACH_PX, hh: REACH_PX })));
  const near = boxes.filter(
    ({ x, y, hw, hh }) => xDistance(x, all.x, size) < hw + all.hw && Math.abs(y - all.y) < hh + all.hh,
  );
  // An open stretch is the same array that is already listed here, so points pushed to it later
  // lengthen the listed one.
  const stretches: Position[][] = [];
  /** The one that goes on into the next leg. */
  let open: Position[] | null = null;
  for (let i = 1; i < line.length; i += 1) {
    const [from, to] = [points[i - 1] as Pixel, points[i] as Pixel];
    const pointAt = (part: number): Position => {
      // The ends of a leg are given back as they came, without the rounding of a way through
      // pixels and back.
      if (part === 0 || part === 1) return line[i - 1 + part] as Position;
      return fromWorldPixels(from[0] + part * (to[0] - from[0]), from[1] + part * (to[1] - from[1]), zoom);
    };
    const parts = clearParts(from, to, near, size);
    for (const [start, end] of parts) {
      // A part that begins at 0 carries on the open stretch, so a bend stays inside one line: [0,
      // 1] and then [0, 0.4] give three points, not two lines.
      if (start > 0 || !open) {
        open = [pointAt(start)];
        stretches.push(open);
      }
      open.push(pointAt(end));
    }
    // Also true when the leg has no clear part at all, so the next leg cannot join on across a
    // mark.
    if (parts.at(-1)?.[1] !== 1) open = null;
  }
  return stretches;
}

type Part = readonly [start: number, end: number];

/** What no box comes near, as parts of the way. */
function clearParts(from: Pixel, to: Pixel, boxes: readonly PixelBox[], size: number): Part[] {
  const [dx, dy] = [to[0] - from[0], to[1] - from[1]];
  const length = Math.hypot(dx, dy);
  // Keeps the division below from zero and lets an open stretch run on through a doubled point.
  if (length === 0) return [[0, 1]];
  const [ux, uy] = [dx / length, dy / length];
  const [alongX, alongY] = [Math.abs(ux), Math.abs(uy)];
  const taken: Part[] = [];
  for (const { x, y, hw, hh } of boxes) {
    const east = x - from[0];
    // The shorter way round the world: with a size of 1000, 990 east becomes 10 west.
    const across = east - Math.round(east / size) * size;
    const down = y - from[1];
    // The box's half extent seen across the leg, plus the room for the words. On a level leg that
    // is hh + 13, and the span taken along it is hw + 2 to each side.
    if (Math.abs(across * uy - down * ux) >= hw * alongY + hh * alongX + REACH_PX) continue;
    const middle = across * ux + down * uy;
    const half = hw * alongX + hh * alongY + AIR_PX;
    if (middle + half > 0 && middle - half < length) taken.push([(middle - half) / length, (middle + half) / length]);
  }
  const parts: Part[] = [];
  let clearFrom = 0;
  // Sweeps the spans by their start; the closing [1, 1] yields what is left after the last. From
  // [0.2, 0.5] and [0.4, 0.6] come [0, 0.2] and [0.6, 1]. A span that runs past 1 leaves nothing
  // behind it.
  for (const [start, end] of [...taken.sort(([a], [b]) => a - b), [1, 1] as const]) {
    if (clearFrom < start) parts.push([clearFrom, start]);
    clearFrom = Math.max(clearFrom, end);
  }
  return parts;
}
