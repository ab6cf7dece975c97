// Roads and towns among the hachures: their own lines, and the ground that they keep clear.
import { PLATE_PX, PLATE_ZOOM, type Plate, plateKey } from "../../../src/chart/hachure/plate.ts";
import { ringRunsOffEdges } from "../../../src/chart/shapes/areaLimits.ts";
import { offsetPolyline } from "../../../src/chart/shapes/offsetPolyline.ts";
import type { GeoJsonFeature } from "../../../src/data/features/feature.ts";
import { type Geometry, isArea, polygonsOf } from "../../../src/data/geojson.ts";
import { type Bbox, mercX, mercY } from "../../../src/geo.ts";
import type { Ring } from "../../../src/rings.ts";
import { boxOf, clearPlate, LandClearer, type Path, PlateLines } from "./landClearer.ts";
import { LAND_STROKE } from "./landStroke.ts";

const { ROAD_GAP, LINE_W, STREET, EDGE_W, HATCH_W, HATCH_PITCH, INK } = LAND_STROKE;
/**
 * Width of the whole world in pixels at the plates' zoom. Paths, boxes and plate corners in this
 * module are all measured in it, so they compare without conversion.
 */
const WORLD_PX = PLATE_PX * 2 ** PLATE_ZOOM;

interface LandLine {
  /**
   * In plate pixels, like the path, which is flat: x and y by turns.
   */
  readonly width: number;
  readonly path: readonly number[];
}

/** A tile of the land's data. */
export interface DataTile {
  /**
   * The data's own zoom, which may be lower than the plates'.
   */
  readonly z: number;
  readonly x: number;
  readonly y: number;
}

/** The lines of a geometry, one path each, in pixels of the plates' zoom. */
const pathOf = (line: Ring): number[] => line.flatMap(([lon, lat]) => [mercX(lon) * WORLD_PX, mercY(lat) * WORLD_PX]);

/**
 * Geometry that is neither kind of line gives no lines, so a road that comes as a point or an area
 * is left out without an error.
 */
function linesOf(geometry: Geometry): readonly Ring[] {
  if (geometry.type === "LineString") return [geometry.coordinates];
  return geometry.type === "MultiLineString" ? geometry.coordinates : [];
}

/** Slanting lines over an area, wherever an odd number of its edges lies to one side. */
export function hatchArea(
  rings: readonly Path[],
  emit: (x0: number, y0: number, x1: number, y1: number) => void,
): void {
  const [west, north, east, south] = boxOf(rings);
  // The pitch is measured square to the lines. Two lines whose x - y differ by d lie d / √2 apart,
  // so a pitch of 1 needs a step of about 1.414.
  const step = HATCH_PITCH * Math.SQRT2;
  // As y grows to the south, x - y runs from west - south to east - north. Lines are counted from
  // the world's origin and not from the box, so areas side by side share them. A box of 10, 20,
  // 14, 23 runs from -13 to -6 and gets k = -9 to -5.
  for (let k = Math.ceil((west - south) / step); k * step <= east - north; k += 1) {
    // On the line x - y is the same everywhere.
    const at = k * step;
    const crossings: number[] = [];
    for (const ring of rings) {
      // No edge is added from the last point to the first, so a ring has to end on the point that
      // it began with.
      for (let i = 0; i + 3 < ring.length; i += 2) {
        const a = (ring[i] as number) - (ring[i + 1] as number) - at;
        const b = (ring[i + 2] as number) - (ring[i + 3] as number) - at;
        // A point right on the line counts with the negative side. A line through a corner is thus
        // crossed once and not twice, and past this test a - b cannot be zero.
        if (a > 0 === b > 0) continue;
        // The y of the crossing. For the edge from 4, 1 to 6, 5 and at = 2, a is 1 and b is -1,
        // which gives y = 1 + 4 * 1 / 2 = 3, and x is 3 + 2 = 5.
        crossings.push((ring[i + 1] as number) + (((ring[i + 3] as number) - (ring[i + 1] as number)) * a) / (a - b));
      }
    }
    // Crossings of all rings go into one list, so holes fall out of the pairs by themselves. The
    // comparator is needed because a bare sort would order the numbers as text.
    crossings.sort((a, b) => a - b);
    for (let i = 0; i + 1 < crossings.length; i += 2) {
      const [from, to] = [crossings[i] as number, crossings[i + 1] as number];
      if (to > from) emit(from + at, from, to + at, to);
    }
  }
}

/**
 * The constructor lays out every line of the tile once and lists it by plate. Cutting lines and
 * clearing hachures wait until a plate is asked for, and the results are kept.
 */
export class LandDetail {
  private readonly lines: LandLine[] = [];
  /** By plate, the lines that touch it. */
  private readonly byPlate = new Map<string, number[]>();
  /**
   * Holds roads and towns, as hachures stop at both. The hatching of towns is cut by a second
   * clearer that knows the roads alone.
   */
  private readonly clearer = new LandClearer();
  /**
   * Undefined is an answer here too: a plate already looked at that has no lines.
   */
  private readonly linePlates = new Map<string, Plate | undefined>();
  /**
   * Keyed by the plate object, so a result can go when its plate does.
   */
  private readonly cleared = new WeakMap<Plate, Plate>();

  constructor(features: readonly GeoJsonFeature[], tile: DataTile) {
    const roads = new LandClearer();
    const towns: (readonly Path[])[] = [];
    for (const { properties, geometry } of features) {
      if (properties.cls === "road") this.addRoad(properties.rank, geometry, roads);
      else if (properties.cls === "built_up" && isArea(geometry)) {
        for (const polygon of polygonsOf(geometry)) towns.push(polygon.map(pathOf));
      }
    }
    // Towns wait until all roads are in, since their hatching is cut by the roads and the features
    // may come in any order.
    for (const rings of towns) this.addTown(rings, roads, tile);
  }

  private addRoad(rank: unknown, geometry: Geometry, roads: LandClearer): void {
    const level = typeof rank === "number" && Number.isFinite(rank) ? Math.round(rank) : 0;
    // Ranks past either end take the nearest entry: 2.6 rounds to 3 and gives 1.2, 9 gives 1.2 as
    // well, and -1 gives 0.
    const gap = ROAD_GAP[Math.min(ROAD_GAP.length - 1, Math.max(0, level))] ?? 0;
    for (const line of linesOf(geometry)) {
      for (const path of unbroken(pathOf(line))) {
        if (gap > 0) for (const side of [-1, 1]) this.addLine(offsetPolyline(path, (side * gap) / 2), LINE_W);
        else this.addLine(path, LINE_W);
        for (const clearer of [roads, this.clearer]) clearer.addRoad(path, gap / 2 + LINE_W / 2 + STREET);
      }
    }
  }

  private addTown(rings: readonly Path[], roads: LandClearer, { z, x, y }: DataTile): void {
    const side = WORLD_PX / 2 ** z;
    for (const ring of rings) {
      const inTile: [number, number][] = [];
      for (let i = 0; i < ring.length; i += 2) {
        // The run finder gets coordinates counted from the tile's corner, with the tile's side in
        // plate pixels as its size. The runs are moved back to world pixels below.
        inTile.push([(ring[i] as number) - x * side, (ring[i + 1] as number) - y * side]);
      }
      for (const run of ringRunsOffEdges(inTile, { tileSize: side })) {
        this.addLine(
          run.flatMap(([u, v]) => [u + x * side, v + y * side]),
          EDGE_W,
        );
      }
    }
    this.clearer.addTown(rings);
    hatchArea(rings, (...segment) => {
      for (const piece of roads.cut(...segment)) this.addLine(piece, HATCH_W);
    });
  }

  private addLine(path: readonly number[], width: number): void {
    const line = this.lines.length;
    this.lines.push({ width, path });
    // A set, because several segments of a line often lie in one plate, and a line listed twice
    // would be drawn twice there.
    const touched = new Set<string>();
    for (let i = 0; i + 3 < path.length; i += 2) {
      // Plates are taken from the box of each segment, so a slanting one may be listed where it
      // does not pass. Clipping drops it there later.
      const [west, north, east, south] = boxOf([path.slice(i, i + 4)]).map((at) => Math.floor(at / PLATE_PX)) as [
        number,
        number,
        number,
        number,
      ];
      for (let ty = north; ty <= south; ty += 1) for (let tx = west; tx <= east; tx += 1) touched.add(plateKey(tx, ty));
    }
    for (const key of touched) {
      const held = this.byPlate.get(key);
      if (held) held.push(line);
      else this.byPlate.set(key, [line]);
    }
  }

  /** The plate's hachures where they are free of roads and towns. */
  clear(plate: Plate): Plate {
    let cleared = this.cleared.get(plate);
    if (!cleared) {
      cleared = clearPlate(plate, this.clearer, plate.tx * PLATE_PX, plate.ty * PLATE_PX);
      this.cleared.set(plate, cleared);
    }
    return cleared;
  }

  /** Its roads and towns; nothing where it has none. */
  linesOn(tx: number, ty: number): Plate | undefined {
    const key = plateKey(tx, ty);
    // Asks has() and not the value, or plates without lines would be cut again at each call.
    if (!this.linePlates.has(key)) this.linePlates.set(key, this.cutLines(tx, ty));
    return this.linePlates.get(key);
  }

  private cutLines(tx: number, ty: number): Plate | undefined {
    const found = new PlateLines();
    for (const line of this.byPlate.get(plateKey(tx, ty)) ?? []) {
      const { path, width } = this.lines[line] as LandLine;
      let piece: number[] = [];
      // Ends the piece in hand. Fewer than two points make no line and are dropped.
      const close = () => {
        if (piece.length >= 4) found.add(piece, width, INK);
        piece = [];
      };
      for (let i = 0; i + 3 < path.length; i += 2) {
        const clipped = clipped01(path, i, tx * PLATE_PX, ty * PLATE_PX);
        if (!clipped) {
          close();
          continue;
        }
        const [x0, y0, x1, y1] = clipped;
        // A segment that starts just where the last one ended goes on with the piece. One that
        // comes in through the border starts a new piece, or a false line would join the two.
        if (piece.at(-2) !== x0 || piece.at(-1) !== y0) {
          close();
          piece.push(x0, y0);
        }
        piece.push(x1, y1);
      }
      close();
    }
    return found.isEmpty ? undefined : found.plate(tx, ty);
  }
}

/** A segment in a plate's own pixels, as far as it lies in the plate. */
function clipped01(path: readonly number[], i: number, left: number, top: number): Bbox | undefined {
  const [x0, y0] = [(path[i] as number) - left, (path[i + 1] as number) - top];
  const [dx, dy] = [(path[i + 2] as number) - left - x0, (path[i + 3] as number) - top - y0];
  // The part of the segment inside the plate, as fractions of its length. Each axis can only
  // narrow it.
  let [from, to] = [0, 1];
  for (const [at, way] of [
    [x0, dx],
    [y0, dy],
  ] as const) {
    // A segment along this axis' borders meets neither of them: it is wholly between them or
    // wholly out, and dividing by way would fail.
    if (way === 0) {
      if (at < 0 || at > PLATE_PX) return undefined;
      continue;
    }
    // Fractions at which both borders are met. Which comes first depends on the direction, hence
    // the min and max. From x = -10 with dx = 40 the segment enters at 0.25.
    const [a, b] = [-at / way, (PLATE_PX - at) / way];
    from = Math.max(from, Math.min(a, b));
    to = Math.min(to, Math.max(a, b));
  }
  // Missing the plate and touching it in one point both count as outside.
  if (from >= to) return undefined;
  return [x0 + dx * from, y0 + dy * from, x0 + dx * to, y0 + dy * to];
}

/** Cut where it jumps around the world. */
function unbroken(path: readonly number[]): number[][] {
  const pieces: number[][] = [];
  let piece: number[] = [];
  for (let i = 0; i < path.length; i += 2) {
    const x = path[i] as number;
    const last = piece.at(-2);
    // Neighbouring points more than half a world apart lie on either side of the 180th meridian.
    // Without the cut, a road from 179.9 to -179.9 degrees would run across the whole map.
    if (last !== undefined && Math.abs(x - last) > WORLD_PX / 2) {
      pieces.push(piece);
      piece = [];
    }
    piece.push(x, path[i + 1] as number);
  }
  return [...pieces, piece].filter(({ length }) => length >= 4);
}
