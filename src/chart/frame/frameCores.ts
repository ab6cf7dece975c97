// The parts of a frame that need no coarse depths under them: complete rows, official charts, and reads that failed.
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import type { BathyRow } from "../../data/bathymetry/registryRow.ts";
import { polygonsOf } from "../../data/geojson.ts";
import { TILE } from "../../data/tiles/tileGrid.ts";
import { type Bbox, latOfMercY, lonOfMercX, mercX, mercY } from "../../geo.ts";
import { clamp } from "../../numbers.ts";
import type { PolygonSet } from "../../rings.ts";
import { Q } from "../depthCodes.ts";
import { type FrameRange, SPAN } from "./frameGeometry.ts";
import type { RectTable, SampledFrame } from "./plannedFrame.ts";

export const MAX_CORES = 2048;
/** A frame may lie on either side of the antimeridian. */
const TURNS = [-1, 0, 1];

/** Where a frame lies in the world, and how far it reaches. */
export interface FramePlace extends Pick<SampledFrame, "z" | "vx" | "vy"> {
  readonly range: FrameRange;
}

const quantaAcross = (z: number): number => Q * TILE * 2 ** z;

/** Bounds in quanta, once for each turn, in floating numbers: far from the frame they pass 32 bits. */
function boxesOf({ z, vx, vy }: FramePlace, [west, south, east, north]: Bbox): FrameRange[] {
  const world = quantaAcross(z);
  const x = (lon: number, turn: number) => Math.round((mercX(lon) + turn) * world - vx * Q);
  const y = (lat: number) => Math.round(mercY(lat) * world - vy * Q);
  const [top, bottom] = [y(north), y(south)];
  return TURNS.map((turn) => [x(west, turn), x(east, turn), top, bottom]);
}

const meets = ([x0, x1, y0, y1]: FrameRange, [left, right, top, bottom]: FrameRange): boolean =>
  x1 > left && x0 <= right && y1 >= top && y0 <= bottom;

export const inSpan = (quanta: number): number => clamp(quanta, -1, SPAN);

/** The complete rows that the frame meets, as rectangles. */
export function regionCores({ regions }: BathyRegistry, place: FramePlace): RectTable {
  const cores = regions
    .filter(({ complete, footprint }) => complete && !footprint)
    .flatMap(({ bounds }) => boxesOf(place, bounds))
    .filter((box) => meets(box, place.range));
  if (cores.length > MAX_CORES) throw new Error(`chart frame meets ${cores.length} complete rows`);
  return Int32Array.from(cores.flat(), inSpan);
}

interface OfficialPlace {
  readonly row: BathyRow;
  /** In quanta. */
  readonly box: FrameRange;
  readonly turn: number;
}

/** The official charts that the frame meets. */
function officialIn({ regions }: BathyRegistry, place: FramePlace): OfficialPlace[] {
  const charts: OfficialPlace[] = [];
  for (const row of regions) {
    if (!row.enc) continue;
    for (const [k, box] of boxesOf(place, row.bounds).entries()) {
      if (meets(box, place.range)) charts.push({ row, box, turn: TURNS[k] ?? 0 });
    }
  }
  return charts;
}

/** Tells by name which official charts that the frame meets also meet a part of it, or of what lies about it. */
export function officialOver(registry: BathyRegistry, place: FramePlace): (part: FrameRange) => string {
  const charts = officialIn(registry, place);
  return (part) =>
    charts
      .filter(({ box }) => meets(box, part))
      .map(({ row }) => row.id)
      .join();
}

/**
 * The official charts that the frame meets. `clears`, for a display alone: nothing else may be shown there. `official`:
 * the charts that are complete.
 */
export function officialOutlines(
  registry: BathyRegistry,
  place: FramePlace,
  display: boolean,
): Pick<SampledFrame, "clears" | "official"> {
  const clears: PolygonSet[] = [];
  const official: PolygonSet[] = [];
  for (const { row, box, turn } of officialIn(registry, place)) {
    const outline = row.footprint ? outlineOf(place, row.footprint, turn) : [[boxRing(box)]];
    if (display) clears.push(outline);
    if (row.footprint && row.complete) official.push(outline);
  }
  return { clears, official };
}

function outlineOf({ z, vx, vy }: FramePlace, footprint: NonNullable<BathyRow["footprint"]>, turn: number): PolygonSet {
  const world = quantaAcross(z);
  const place = ([lon, lat]: readonly [number, number]): [number, number] => [
    Math.round((mercX(lon) + turn) * world - vx * Q),
    Math.round(mercY(lat) * world - vy * Q),
  ];
  return polygonsOf(footprint).map((rings) => rings.map((ring) => ring.map(place)));
}

/** Outlines hold their north edge, rectangles of rows their south edge: one quantum down, both hold the same points. */
function boxRing([x0, x1, top, bottom]: FrameRange): [number, number][] {
  const [y0, y1] = [top + 1, bottom + 1];
  return [
    [x0, y0],
    [x1, y0],
    [x1, y1],
    [x0, y1],
    [x0, y0],
  ];
}

/** The frame with more areas in which the coarse base layer is never read. There are never more than `MAX_CORES`. */
export function coresWith<Frame extends SampledFrame>(frame: Frame, rects: RectTable): Frame {
  if (rects.length === 0) return frame;
  const { cores } = frame;
  const room = MAX_CORES - cores.length / 4;
  if (rects.length / 4 <= room) return { ...frame, cores: joined(cores, rects) };
  if (room >= 1) return { ...frame, cores: joined(cores, boundsOf(rects)) };
  const last = cores.length - 4;
  return { ...frame, cores: joined(cores.subarray(0, last), boundsOf(joined(cores.subarray(last), rects))) };
}

function joined(a: RectTable, b: RectTable): RectTable {
  const table = new Int32Array(a.length + b.length);
  table.set(a);
  table.set(b, a.length);
  return table;
}

function boundsOf(rects: RectTable): RectTable {
  const bounds = rects.slice(0, 4);
  for (let i = 4; i < rects.length; i += 4) {
    bounds[0] = Math.min(bounds[0] as number, rects[i] as number);
    bounds[1] = Math.max(bounds[1] as number, rects[i + 1] as number);
    bounds[2] = Math.min(bounds[2] as number, rects[i + 2] as number);
    bounds[3] = Math.max(bounds[3] as number, rects[i + 3] as number);
  }
  return bounds;
}

/** The frame with the areas of failed reads marked: no depth is shown there, nor filled in from the base layer. */
export function withFailedCores<Frame extends SampledFrame>(frame: Frame, failed: RectTable): Frame {
  return failed.length === 0 ? frame : { ...coresWith(frame, failed), failed };
}

/** Each rectangle in degrees; one across the antimeridian keeps its west below its east. */
export function failedRectsLonLat({ z, vx, vy }: Pick<SampledFrame, "z" | "vx" | "vy">, rects: RectTable): Bbox[] {
  const world = quantaAcross(z);
  const lon = (x: number) => lonOfMercX((x + vx * Q) / world);
  const lat = (y: number) => latOfMercY((y + vy * Q) / world);
  return Array.from({ length: rects.length / 4 }, (_, i) => {
    const [x0 = 0, x1 = 0, y0 = 0, y1 = 0] = rects.subarray(4 * i, 4 * i + 4);
    return [lon(x0), lat(y1), lon(x1), lat(y0)];
  });
}
