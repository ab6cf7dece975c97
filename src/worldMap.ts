// A small map of the whole world: where places stand on it, and the land's outlines as SVG paths.
import { type Bbox, DEG, latOfMercY, lonOfMercX } from "./geo.ts";

type Point = readonly [x: number, y: number];

/** Where the projection ends. Meridians and parallels are straight, as on a chart, and the far north stays small. */
const EXTENT: Point = [Math.PI, 1.25 * Math.log(Math.tan(Math.PI / 4 + 0.2 * Math.PI))];
const WIDTH = 1000;
const SCALE = WIDTH / (2 * EXTENT[0]);
/** The drawing, in SVG units. */
export const WORLD_MAP = { width: WIDTH, height: 2 * EXTENT[1] * SCALE } as const;

/** A coast tile's side. */
const TILE_PX = 4096;
/** Parts of the world's width that a drawn edge spans at most: where the map bends, the edge bends too. */
const STEP = 1 / 180;
const LAT_MAX = 85;

const project = (lon: number, lat: number): Point => [
  lon * DEG,
  1.25 * Math.log(Math.tan(Math.PI / 4 + 0.4 * lat * DEG)),
];
const unproject = ([x, y]: Point): Point => [x / DEG, (2.5 * (Math.atan(Math.exp(0.8 * y)) - Math.PI / 4)) / DEG];

/** Longitudes beyond 180° stand beside the drawing. */
export function worldMapPoint(lon: number, lat: number): Point {
  const [x, y] = project(lon, lat);
  return [WORLD_MAP.width / 2 + SCALE * x, WORLD_MAP.height / 2 - SCALE * y];
}

export interface LandPaths {
  readonly fill: string;
  /** Without the edges along which the tile was cut. */
  readonly coast: string;
}

/** `rings`: x and y of each corner in turn, as parts of the world. */
export function tileRingsPath(zoom: number, column: number, row: number, rings: Iterable<Float64Array>): LandPaths {
  const n = 2 ** zoom;
  const [west, east, north, south] = [column / n, (column + 1) / n, row / n, (row + 1) / n];
  const tolerance = 1 / n / (2 * TILE_PX);
  const decimals = Math.max(0, Math.ceil(-Math.log10(tolerance * SCALE * EXTENT[0])));
  const write = ([x, y]: Point): string =>
    worldMapPoint(lonOfMercX(x), latOfMercY(y))
      .map((value) => Number(value.toFixed(decimals)))
      .join();
  const isCut = ([ax, ay]: Point, [bx, by]: Point): boolean =>
    (ax <= west && bx <= west) ||
    (ax >= east && bx >= east) ||
    (ay <= north && by <= north) ||
    (ay >= south && by >= south);

  let fill = "";
  let coast = "";
  for (const ring of rings) {
    const corners = apart(ring, tolerance);
    const [first] = corners;
    if (corners.length < 3 || !first) continue;
    fill += `M${write(first)}`;
    let isDown = false;
    corners.forEach((from, i) => {
      const to = corners[i + 1] ?? first;
      const line = edgeSteps(from, to).map((point) => `L${write(point)}`);
      fill += line.join("");
      if (isCut(from, to)) {
        isDown = false;
        return;
      }
      coast += (isDown ? "" : `M${write(from)}`) + line.join("");
      isDown = true;
    });
    fill += "Z";
  }
  return { fill, coast };
}

/** Without those that lie on the one before. */
function apart(ring: Float64Array, tolerance: number): Point[] {
  const kept: Point[] = [];
  for (let i = 0; i + 1 < ring.length; i += 2) {
    const [x, y] = [ring[i] as number, ring[i + 1] as number];
    const last = kept.at(-1);
    if (!last || Math.abs(x - last[0]) > tolerance || Math.abs(y - last[1]) > tolerance) kept.push([x, y]);
  }
  return kept;
}

function edgeSteps([ax, ay]: Point, [bx, by]: Point): Point[] {
  const count = Math.max(1, Math.ceil(Math.max(Math.abs(bx - ax), Math.abs(by - ay)) / STEP));
  return Array.from({ length: count }, (_, i) => {
    const part = (i + 1) / count;
    return part === 1 ? [bx, by] : [ax + (bx - ax) * part, ay + (by - ay) * part];
  });
}

/** A part of the drawing, in SVG units. */
export interface MapBox {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

/** `margin`: by which part of its own size the box is grown on each side. */
export function boxToBounds({ x, y, w, h }: MapBox, margin: number): Bbox {
  const at = (start: number, side: number, i: number) => start + side * (-margin + ((1 + 2 * margin) * i) / 4);
  const within = (value: number, most: number) => Math.max(-most, Math.min(most, value));
  const [lons, lats]: [number[], number[]] = [[], []];
  for (let i = 0; i <= 4; i += 1) {
    for (let j = 0; j <= 4; j += 1) {
      const px = within((at(x, w, i) - WORLD_MAP.width / 2) / SCALE, EXTENT[0]);
      const py = within((WORLD_MAP.height / 2 - at(y, h, j)) / SCALE, EXTENT[1]);
      const [lon, lat] = unproject([px, py]);
      lons.push(within(lon, 180));
      lats.push(within(lat, LAT_MAX));
    }
  }
  return [Math.min(...lons), Math.min(...lats), Math.max(...lons), Math.max(...lats)];
}
