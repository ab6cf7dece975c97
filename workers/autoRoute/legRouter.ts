// Finds the way of one leg: first on coarse cells over a wide box, then ever finer along the way just found.
import type { Pause } from "../../src/compute/workSteps.ts";
import { EQUATOR_M, TILE } from "../../src/data/tiles/tileGrid.ts";
import { DEG, distanceM } from "../../src/geo.ts";
import { type PolygonSet, polysHold } from "../../src/rings.ts";
import type { RouteParams, RoutePoint } from "../../src/route/autoRouteMessages.ts";
import type { ShallowStretch, Vertex } from "../../src/route/planRecord.ts";
import { blockedCells, COARSEST_CELL_M } from "./avoid/blockedCells.ts";
import type { RouteObstacles } from "./avoid/routeObstacles.ts";
import { ShorePrices } from "./avoid/shorePrices.ts";
import { TrafficPrices } from "./avoid/trafficLanes.ts";
import type { CellBox, RouteDepths } from "./depth/routeDepths.ts";
import { CellScale } from "./search/cellScale.ts";
import { type Cell, cellAt, centreOf, searchCells } from "./search/cellSearch.ts";
import { type CellPoint, corridorKey, corridorSlots } from "./search/cellWalk.ts";
import { RouteGrid } from "./search/routeGrid.ts";
import { channelDetours } from "./shape/channelDetours.ts";
import { followRecommendedLines } from "./shape/recommendedTracks.ts";
import { shallowStretches } from "./shape/shallowStretches.ts";
import { shortenPath } from "./shape/shortenPath.ts";
import { NoWay, ringAround, snapToWater } from "./shape/snapToWater.ts";

export const NO_PATH = "no water path through the available depth data";

/** So many cells wide is the box of the first search. */
const FIRST_CELLS = 400;
/** Each search is so many zooms finer than the one before. */
const FINER = 2;
const FINEST_CELL_M = 10;
/** A leg is no longer than this in its finest cells: those of an ocean are larger. */
const LEG_CELLS_MAX = 2 ** 14;
/** Around a way just found, in its own cells. */
const CORRIDOR_CELLS = 6;
/** From its water a stop must lead on so far, or halfway to the other one. */
const OPEN_M = 1500;
/** On coarse cells a stop may lie in a closed one: the nearest open one within so many stands for it. */
const STAND_IN_CELLS = 12;

/** What a shallow cell costs where others should be taken. */
const SPARING = 4;

export interface LegOptions {
  /** Begin on cells of half the size: a coarse one closes narrow water. */
  readonly finer?: boolean;
  /** Look in a box of twice the size. */
  readonly wide?: boolean;
  /** Cross what is deep enough at high water: no more of it than must be, or as if it were deep. */
  readonly shallow?: "sparing" | "freely";
  /** Only the way on the coarsest cells. */
  readonly scout?: boolean;
}

export interface LegSearch {
  readonly from: RoutePoint;
  readonly to: RoutePoint;
  readonly params: RouteParams;
  readonly depths: RouteDepths;
  readonly around: RouteObstacles;
  readonly pause: Pause;
  /** From 0 to 1. */
  readonly progress?: (part: number) => void;
}

export interface LegWay {
  /** From stop to stop. */
  readonly path: readonly Vertex[];
  readonly lengthM: number;
  readonly shallow: readonly ShallowStretch[];
  /** A stop lies off the water that was searched: its first or last piece was not looked at. */
  readonly unchecked: { readonly start?: true; readonly end?: true };
  /** How long those pieces are. */
  readonly hopM: number;
  /** Its cells are too large to keep clear of rocks. */
  readonly isCoarse: boolean;
}

export const keelOf = ({ draft, alarmUkc }: RouteParams): number => draft + alarmUkc;

/** Throws `NoWay` with the reason. */
export async function findLeg(search: LegSearch, options: LegOptions = {}): Promise<LegWay> {
  const { from, to, depths, around, pause, progress } = search;
  const zooms = zoomsOf(search, options);
  const finest = zooms.at(-1) as number;
  const fine = gridAt(search, options, finest);
  const openM = Math.min(OPEN_M, distanceM(from, to) / 2);
  const start = await snapToWater(fine, from, openM, pause);
  const end = await snapToWater(fine, to, openM, pause);
  const ends = [start.point, end.point] as const;

  let found: Found | null = null;
  for (const [i, z] of zooms.entries()) {
    progress?.(i / zooms.length);
    const grid = z === finest ? fine : gridAt(search, options, z);
    const ratio = 2 ** (finest - z);
    found = await pass(grid, found, inCells(ends, ratio), z === finest, pause);
    if (!found) throw new NoWay(NO_PATH);
    if (options.scout) break;
  }
  const { grid, path: cells } = found as Found;
  progress?.(1 - 0.5 / zooms.length);

  const scale = grid.scale;
  // Judged without the corridor: it has done its work.
  const free = grid.with({ within: null });
  const way = options.scout ? cells : await shaped([ends[0], ...cells, ends[1]], free, around, pause);
  const { path, stretches } = await depths.whole(() => shallowStretches(way, free));
  const head = start.hopM > 0 ? 1 : 0;
  const vertices: Vertex[] = path.map((point) => rounded(scale.placeOf(point)));
  if (head === 1) vertices.unshift([from.lat, from.lon]);
  else vertices[0] = [from.lat, from.lon];
  if (end.hopM > 0) vertices.push([to.lat, to.lon]);
  else vertices[vertices.length - 1] = [to.lat, to.lon];
  return {
    path: vertices,
    lengthM: vertices.reduce((sum, at, i) => sum + (i === 0 ? 0 : apartM(vertices[i - 1] as Vertex, at)), 0),
    shallow: stretches.map(([a, b, depth]): ShallowStretch => [a + head, b + head, depth]),
    unchecked: { ...(start.hopM > 0 && { start: true }), ...(end.hopM > 0 && { end: true }) },
    hopM: start.hopM + end.hopM,
    isCoarse: scale.cellM(path[0]?.y ?? 0) > COARSEST_CELL_M,
  };
}

interface Found {
  readonly grid: RouteGrid;
  readonly path: readonly CellPoint[];
}

const inCells = ([a, b]: readonly [CellPoint, CellPoint], ratio: number) =>
  [
    { x: a.x / ratio, y: a.y / ratio },
    { x: b.x / ratio, y: b.y / ratio },
  ] as const;

/** Along the way found before; where that leads nowhere, in a wider band of it, and at last everywhere. */
async function pass(
  grid: RouteGrid,
  before: Found | null,
  ends: readonly [CellPoint, CellPoint],
  isFinest: boolean,
  pause: Pause,
): Promise<Found | null> {
  const bands = before ? [CORRIDOR_CELLS, 2 * CORRIDOR_CELLS, null] : [null];
  for (const band of bands) {
    const seen = before && band !== null ? grid.with({ within: corridorOf(grid, before, ends, band) }) : grid;
    const [from, to] = await grid.depths.whole(() => ends.map((at) => (isFinest ? cellAt(at) : openCell(seen, at))));
    const path = from && to ? await searchCells(seen, from, to, pause) : null;
    if (path) return { grid: seen, path };
  }
  return null;
}

function corridorOf(grid: RouteGrid, before: Found, ends: readonly [CellPoint, CellPoint], radius: number) {
  const ratio = 2 ** (grid.scale.z - before.grid.scale.z);
  const [from, to] = inCells(ends, ratio);
  return {
    corridor: corridorSlots(
      [...stepsTo(before.path[0], from).reverse(), ...before.path, ...stepsTo(before.path.at(-1), to)],
      radius,
    ),
    ratio,
  };
}

/** From the cell that stood for a stop to the stop itself. */
function stepsTo(from: CellPoint | undefined, to: CellPoint): CellPoint[] {
  if (!from) return [to];
  const steps = Math.ceil(Math.hypot(to.x - from.x, to.y - from.y));
  return Array.from({ length: steps }, (_, i) => {
    const part = (i + 1) / steps;
    return { x: from.x + part * (to.x - from.x), y: from.y + part * (to.y - from.y) };
  });
}

function openCell(grid: RouteGrid, at: CellPoint): Cell | null {
  for (let ring = 0; ring <= STAND_IN_CELLS; ring++) {
    let best: Cell | null = null;
    let least = Number.POSITIVE_INFINITY;
    for (const cell of ringAround(cellAt(at), ring)) {
      if (!grid.isOpen(cell.column, cell.row)) continue;
      const centre = centreOf(cell);
      const away = Math.hypot(centre.x - at.x, centre.y - at.y);
      if (away < least) [best, least] = [cell, away];
    }
    if (best) return best;
  }
  return null;
}

/** A way that a skipper would draw, out of one from cell to cell. */
async function shaped(
  cells: readonly CellPoint[],
  grid: RouteGrid,
  { channels }: RouteObstacles,
  pause: Pause,
): Promise<readonly CellPoint[]> {
  const { scale, depths } = grid;
  const inCellsOf = (line: readonly (readonly [number, number])[]) =>
    line.map(([lon, lat]) => scale.cellOf({ lon, lat }));
  const areas: PolygonSet = (channels?.areas ?? []).map((ring) => [inCellsOf(ring).map(({ x, y }) => [x, y] as const)]);
  const isChannel = areas.length > 0 ? (x: number, y: number) => polysHold(areas, x + 0.5, y + 0.5) : null;
  const way: CellPoint[] = cells.slice(0, 1);
  for (const piece of await channelDetours(cells, grid, isChannel, pause)) {
    way.push(...(await shortenPath(piece.path, piece.grid, pause)).slice(1));
  }
  const lines = (channels?.lines ?? []).map(inCellsOf);
  return lines.length > 0 ? depths.whole(() => followRecommendedLines(way, grid, lines)) : way;
}

// The cells of a leg

/** In the parts of the world's width and height. */
function boxOf({ from, to }: LegSearch, { wide = false }: LegOptions) {
  const scale = new CellScale(0, from);
  const [a, b] = [scale.cellOf(from), scale.cellOf(to)].map(({ x, y }) => ({ x: x / TILE, y: y / TILE })) as [
    CellPoint,
    CellPoint,
  ];
  const length = Math.hypot(b.x - a.x, b.y - a.y);
  const least = 2000 / (EQUATOR_M * Math.cos(from.lat * DEG));
  const grow = Math.max(least, length / 2) * (wide ? 2 : 1) + (wide ? length / 2 : 0);
  return {
    length,
    west: Math.min(a.x, b.x) - grow,
    east: Math.max(a.x, b.x) + grow,
    north: Math.min(a.y, b.y) - grow,
    south: Math.max(a.y, b.y) + grow,
  };
}

function zoomsOf(search: LegSearch, options: LegOptions): readonly number[] {
  const { length, west, east, north, south } = boxOf(search, options);
  const finest = Math.min(
    Math.round(Math.log2((EQUATOR_M * Math.cos(search.from.lat * DEG)) / TILE / FINEST_CELL_M)),
    Math.floor(Math.log2(LEG_CELLS_MAX / TILE / Math.max(length, 1e-9))),
  );
  const width = Math.max(east - west, south - north);
  const fitting = Math.log2(FIRST_CELLS / TILE / width);
  const steps = Math.max(0, Math.round((finest - fitting) / FINER));
  const first = finest - FINER * steps + (options.finer ? 1 : 0);
  const zooms: number[] = [];
  for (let z = first; z < finest; z += FINER) zooms.push(z);
  return [...zooms, finest];
}

function gridAt(search: LegSearch, options: LegOptions, z: number): RouteGrid {
  const { from, to, params, depths, around } = search;
  const scale = new CellScale(z, from);
  const { west, east, north, south } = boxOf(search, options);
  const box: CellBox = {
    x0: Math.floor(west * scale.world),
    x1: Math.ceil(east * scale.world),
    y0: Math.max(0, Math.floor(north * scale.world)),
    y1: Math.min(scale.world, Math.ceil(south * scale.world)),
  };
  const keel = keelOf(params);
  // At the highest tide the water stands about twice as high as mean water.
  const gate = options.shallow ? keel - 2 * params.z0 : keel;
  const place = { scale, box, stops: [from, to], halfBeamM: params.beam / 2 };
  const [built, natural] = [true, false].map((isBuilt) =>
    blockedCells(
      around.obstacles.filter(({ hazardClearanceM }) => (hazardClearanceM === undefined) === isBuilt),
      place,
    ),
  ) as [ReadonlySet<number>, ReadonlySet<number>];
  // A mole is as good as a shore: between two of them a way keeps to the middle.
  const isShore = (column: number, row: number) =>
    !(depths.at(z, column, row) >= gate) || (built.size > 0 && built.has(corridorKey(column, row)));
  return new RouteGrid({
    ...{ scale, depths, box, keel },
    prices: new ShorePrices({ isShore, cellM: (row) => scale.cellM(row) }),
    traffic: around.traffic.length > 0 ? new TrafficPrices(around.traffic, scale) : null,
    blocked: built.size === 0 ? natural : new Set([...built, ...natural]),
    ...{ gate, shallowPrice: options.shallow === "sparing" ? SPARING : 1 },
  });
}

const apartM = ([aLat, aLon]: Vertex, [bLat, bLon]: Vertex): number =>
  distanceM({ lat: aLat, lon: aLon }, { lat: bLat, lon: bLon });

/** To a tenth of a metre. */
const rounded = ({ lat, lon }: { readonly lat: number; readonly lon: number }): Vertex => [
  Math.round(lat * 1e6) / 1e6,
  Math.round(lon * 1e6) / 1e6,
];
