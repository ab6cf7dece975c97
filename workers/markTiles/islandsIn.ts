// The islands about a box: their names, and the shores that these stand within.
import type { IslandName, Islands, LandPolygon } from "../../src/chart/labels/islandName.ts";
import type { WorldRing } from "../../src/data/land/coastRings.ts";
import { coverRange } from "../../src/data/tiles/tileGrid.ts";
import { type Bbox, mercX, mercY, wrap } from "../../src/geo.ts";
import type { Point } from "../../src/rings.ts";
import type { CoastTiles } from "../land/coastTiles.ts";
import type { MarkReaders } from "./markReaders.ts";

/** Coarse shores are enough to tell islands apart. */
const LEVEL = 6;
/** A view that needs more shows islands as specks. */
const MOST_TILES = 12;
/** Of a tile: a shore that comes so near its edge is cut there. */
const EDGE = 0.002;

/** What cannot be read counts as none. */
export async function islandsIn(
  { names }: Pick<MarkReaders, "names">,
  coast: Pick<CoastTiles, "readCoastTiles" | "rings">,
  box: Bbox,
  zoom: number,
): Promise<Islands> {
  const [read, land] = await Promise.all([
    names.sweep(box, { zoom: Math.floor(zoom), cls: "own", maxTiles: MOST_TILES }),
    landIn(coast, box),
  ]);
  const found = new Map<string, IslandName>();
  for (const { properties, geometry } of (read.tiles.names ?? []).flat()) {
    const { name, cls, rank } = properties;
    const [lon, lat] = geometry.coordinates;
    const at: Point = [wrap(mercX(lon), 1), mercY(lat)];
    if (cls === "island") found.set([name, ...at].join(), { name, rank, at });
  }
  return { names: [...found.values()], land };
}

async function landIn(coast: Pick<CoastTiles, "readCoastTiles" | "rings">, box: Bbox): Promise<LandPolygon[]> {
  const { x0, x1, y0, y1 } = coverRange(box, LEVEL);
  if ((x1 - x0 + 1) * (y1 - y0 + 1) > MOST_TILES) return [];
  const places = [];
  for (let x = x0; x <= x1; x += 1) {
    for (let y = y0; y <= y1; y += 1) places.push({ level: LEVEL, x: wrap(x, 2 ** LEVEL), y });
  }
  await coast.readCoastTiles(places, "own");
  return places.flatMap((place) => (coast.rings(place) ?? []).flatMap((ring) => polygonOf(ring, place.x, place.y)));
}

function polygonOf(corners: WorldRing, column: number, row: number): LandPolygon[] {
  const ring: Point[] = [];
  for (let i = 0; i + 1 < corners.length; i += 2) ring.push([corners[i] as number, corners[i + 1] as number]);
  const side = 2 ** LEVEL;
  let area = 0;
  let isCut = false;
  for (const [i, [x, y]] of ring.entries()) {
    const [beforeX, beforeY] = ring.at(i - 1) as Point;
    area += (beforeX * y - x * beforeY) / 2;
    const [inX, inY] = [x * side - column, y * side - row];
    isCut ||= Math.min(inX, inY, 1 - inX, 1 - inY) < EDGE;
  }
  // A lake runs the other way round.
  return area > 0 ? [{ ring, area, isCut, share: area * side * side }] : [];
}
