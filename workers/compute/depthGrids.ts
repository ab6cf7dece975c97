// Depths of a grid and how uncertain they are, out of the page's chart tiles.
import { letArraysGo } from "../../src/chart/depth/spareArrays.ts";
import { Q } from "../../src/chart/depthCodes.ts";
import { gridPointCoordinates } from "../../src/chart/depthSample.ts";
import type { EncFrame } from "../../src/chart/frame/framePlan.ts";
import type { DepthSampler } from "../../src/compute/anchoring/boatWindow.ts";
import { sourceIndexAt } from "../../src/compute/depthWindow/depthSource.ts";
import { planGrid } from "../../src/compute/depthWindow/gridPlan.ts";
import { officialCells } from "../../src/compute/depthWindow/officialCells.ts";
import type { Pause, StageClock } from "../../src/compute/workSteps.ts";
import { officialAreasOf } from "../../src/data/bathymetry/officialRows.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { manifestVersion } from "../../src/data/bathymetry/registryVersion.ts";
import { routeTileMaybe, type TileRoute } from "../../src/data/bathymetry/tileRouting.ts";
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { isLasting } from "../../src/data/blocks/fetchFailed.ts";
import { failureAdvice, failureLine, reasonsOf, SayError } from "../../src/data/failureWords.ts";
import { TILE, tilePixelM, wrapTileX } from "../../src/data/tiles/tileGrid.ts";
import type { Grid } from "../../src/geo.ts";
import { t } from "../../src/i18n/index.ts";
import type { BathyTileMemo } from "../chartData/bathyTileMemo.ts";
import { type GridLayer, type GridLayerName, gridReadUrls, type ReadTilePixels, readGridLayer } from "./gridLayer.ts";

/**
 * What a depth read gives when at least one cell has a depth; otherwise the read throws. It may
 * still hold failures, with NaN in the cells they left empty.
 */
export interface ElevationRead {
  readonly elev: Float32Array;
  readonly sampler: DepthSampler;
  /**
   * Metres per tile pixel at the grid's middle latitude, for the coarsest source that gave depths.
   * It can be coarser than tileZ suggests.
   */
  readonly nativeResM: number;
  /** Words for tiles that could not be read. */
  readonly failures: readonly string[];
  /** Another read may bring what failed. */
  readonly mayCome: boolean;
  /** The zoom at which the tiles were read. */
  readonly tileZ: number;
  readonly version: string;
}

/**
 * Unlike a depth read, this one may come back with no known cell at all.
 */
export interface UncertaintyRead {
  readonly sigma: Float32Array;
  readonly failures: readonly string[];
  /** Another read may bring what failed. */
  readonly mayCome: boolean;
}

export interface GridReadOptions {
  readonly signal?: AbortSignal | undefined;
  readonly cls?: ReadClass;
  readonly clock?: StageClock | undefined;
  readonly pause?: Pause | undefined;
  /** The datum that official depths are brought from. */
  readonly encFrame?: EncFrame | undefined;
}

/**
 * ReadTilePixels has no place for a read class, so it is bound here once for the whole grid.
 */
const tilesOf =
  (memo: BathyTileMemo, cls: ReadClass): ReadTilePixels =>
  (url, signal, absentOk) =>
    memo.readTilePixels(url, signal, absentOk, cls);

/** Has the tiles of a grid at hand before they are needed. */
export function warmGrid(memo: BathyTileMemo, registry: BathyRegistry, grid: Grid): void {
  // Fetches bodies without making pixels of them, fallbacks included. Errors are dropped here
  // because the later read of the same tile meets and reports them itself.
  for (const { url } of gridReadUrls(registry, grid)) memo.readTileBody(url, undefined, true).catch(() => undefined);
}

/** Tried twice. Throws a `SayError` where no cell has a depth. */
export async function fetchElevation(
  memo: BathyTileMemo,
  registry: BathyRegistry,
  grid: Grid,
  options: GridReadOptions = {},
): Promise<ElevationRead> {
  try {
    // The await is needed: a promise returned without it would reject outside this try, and there
    // would be no second attempt.
    return await readElevation(memo, registry, grid, options);
  } catch {
    // A read that was called off must not be tried again, so the signal's reason is thrown
    // instead. Any other error, even that no depth was found, leads to the second attempt, whose
    // error reaches the caller.
    options.signal?.throwIfAborted();
    return readElevation(memo, registry, grid, options);
  }
}

/** Tried once. */
export async function fetchUncertainty(
  memo: BathyTileMemo,
  registry: BathyRegistry,
  grid: Grid,
  options: Omit<GridReadOptions, "encFrame"> = {},
): Promise<UncertaintyRead> {
  const read = await readLayer(memo, registry, grid, "uncertainty", options);
  // The answer carries no mosaics, so their arrays can be let go once the values are sampled. A
  // depth read must not do this, since its sampler goes on using them.
  letArraysGo(read.mosaics);
  return { sigma: read.values, failures: failuresOf("uncertainty", read), mayCome: mayComeOf(read) };
}

async function readElevation(
  memo: BathyTileMemo,
  registry: BathyRegistry,
  grid: Grid,
  options: GridReadOptions,
): Promise<ElevationRead> {
  const read = await readLayer(memo, registry, grid, "depth", options);
  const { values, frame, mosaics, sourceMosaics, failureReasons } = read;
  const failures = failuresOf("depth", read);
  // Undefined has two causes: every cell is NaN, or no source could be named for the depths there
  // are. Both end in the error below.
  const native = values.some((value) => !Number.isNaN(value)) ? nativeZoom(memo, registry, read) : undefined;
  if (native === undefined) {
    // There is at most one failure line. If there is one, the words give advice on it; if there is
    // none, the charts simply have no depth here.
    const [what] = failures;
    throw new SayError(
      what === undefined
        ? t("data.noDepthHere")
        : t("data.failedAdvice", { what, advice: failureAdvice(failureReasons) }),
    );
  }
  // Pixel size changes with latitude, so the middle stands for the whole grid: 46.81 and 46.85
  // give 46.83.
  const [, south, , north] = grid.bbox;
  return {
    elev: values,
    sampler: { frame, mosaics, sourceMosaics },
    nativeResM: tilePixelM(native, (south + north) / 2),
    failures,
    mayCome: mayComeOf(read),
    tileZ: frame.data.z,
    version: manifestVersion(registry),
  };
}

async function readLayer(
  memo: BathyTileMemo,
  registry: BathyRegistry,
  grid: Grid,
  layer: GridLayerName,
  { signal, cls = "view", clock, pause, encFrame }: GridReadOptions,
): Promise<GridLayer> {
  const startedAt = clock?.now() ?? 0;
  // encFrame shapes the plan and is passed for depths alone; an uncertainty read is planned
  // without it.
  const read = await readGridLayer(registry, planGrid(registry, grid, encFrame), layer, tilesOf(memo, cls), {
    signal,
    clock,
    pause,
    failed: (url, error) => memo.failures.note(url, error, layer),
  });
  // Reached only by a read that did not throw, so a cancelled one adds no time. The stage is
  // called "depth.read" or "uncertainty.read".
  clock?.add(`${layer}.read`, clock.now() - startedAt);
  return read;
}

const failuresOf = (layer: GridLayerName, { failedTiles, failureReasons }: GridLayer): string[] =>
  failedTiles > 0 ? [failureLine(layer, reasonsOf(failureReasons))] : [];

/**
 * One passing reason among several lasting ones is enough, as a new read could then bring at least
 * that tile.
 */
const mayComeOf = ({ failureReasons }: GridLayer): boolean =>
  reasonsOf(failureReasons).some((reason) => !isLasting(reason));

// How fine the data really was

/** The coarsest native zoom among the sources of a grid's depths. */
function nativeZoom(memo: BathyTileMemo, registry: BathyRegistry, read: GridLayer): number | undefined {
  // Low zoom means coarse, so the smallest number wins: surveys at 13 with some cells from a base
  // layer at 8 give 8. The empty case is kept apart because Math.min of nothing is Infinity.
  const zooms = [...surveyZooms(memo, registry, read), ...officialZooms(read)];
  if (read.baseFilled) zooms.push(registry.baseMaxzoom);
  return zooms.length > 0 ? Math.min(...zooms) : undefined;
}

function officialZooms({ sourceMosaics, frame }: GridLayer): number[] {
  const { sourceNativeZ } = frame.data;
  if (!sourceMosaics || !sourceNativeZ) return [];
  // A flag for each source number, set when a texel names that source. Number 0 stands for no
  // official source and is left out below. If only sources 0 and 2 occur, the result is the single
  // zoom at index 2.
  const seen = new Uint8Array(sourceNativeZ.length);
  for (const sources of sourceMosaics) for (let at = 0; at < sources.length; at += 1) seen[sources[at] as number] = 1;
  return sourceNativeZ.filter((_, source) => source > 0 && seen[source] === 1);
}

/** Of the tiles that give a cell its depth where no official chart does. */
function surveyZooms(memo: BathyTileMemo, registry: BathyRegistry, read: GridLayer): number[] {
  const { geo, data } = read.frame;
  const areas = officialAreasOf(registry);
  const official = areas.length > 0 ? officialCells(read.frame, areas) : undefined;
  // Frame coordinates of cell middles, worked out once per column and once per row, so the loops
  // below need no conversion per cell. Fractions are cut off by the integer arrays.
  const columns = Int32Array.from({ length: geo.width }, (_, col) => gridPointCoordinates(read.frame, col + 0.5, 0)[0]);
  const rows = Int32Array.from({ length: geo.height }, (_, row) => gridPointCoordinates(read.frame, 0, row + 0.5)[1]);
  // A cell near a tile's edge can also draw on texels across it, so each tile's span is widened by
  // the hold and one texel of Q units.
  const reach = geo.hold + Q;
  const hasDepth = (col: number, row: number): boolean => {
    const at = row * geo.width + col;
    // A cell says nothing about the surveys if it is empty or lies in an official area. The last
    // test then rules out cells whose depth came from an official source.
    if (Number.isNaN(read.values[at]) || official?.[at] === 1) return false;
    return sourceIndexAt(data, read.sourceMosaics, columns[col] as number, rows[row] as number) === 0;
  };

  const zooms: number[] = [];
  for (let ty = data.fty0; ty < data.fty0 + data.fth; ty += 1) {
    const y = data.vy / TILE + ty;
    const [top, bottom] = spanWithin(rows, ty, reach);
    // Rows end at the poles, so at zoom 13 just 0 to 8191 exist. Columns go round the world and
    // are wrapped instead.
    if (y < 0 || y >= 2 ** data.z || top >= bottom) continue;
    for (let tx = data.ftx0; tx < data.ftx0 + data.ftw; tx += 1) {
      const [left, right] = spanWithin(columns, tx, reach);
      // Tiles that gave no cell its depth are passed over, or a coarse tile in the margin would
      // lower the resolution reported for the grid.
      if (!someCell(left, right, top, bottom, hasDepth)) continue;
      const zoom = routedZoom(memo, registry, read, wrapTileX(data.vx / TILE + tx, data.z), y);
      if (zoom !== undefined) zooms.push(zoom);
    }
  }
  return zooms;
}

/** The cells, in rising order of their places, that read a frame tile's texels. */
function spanWithin(places: Int32Array, tile: number, reach: number): [from: number, end: number] {
  const size = TILE * Q;
  // With a size of 100, a reach of 10 and places 5, 95, 105 and 195, tile 1 begins at the first
  // place from 90 on and ends before the first from 210 on. That gives [1, 4), while tile 0 gives
  // [0, 3), so cells near the border belong to both.
  const from = places.findIndex((place) => place >= tile * size - reach);
  const end = places.findIndex((place) => place >= (tile + 1) * size + reach);
  // findIndex gives -1 when no place is far enough. The span then ends at, or is empty at, the end
  // of the list.
  return [from < 0 ? places.length : from, end < 0 ? places.length : end];
}

function someCell(
  left: number,
  right: number,
  top: number,
  bottom: number,
  test: (col: number, row: number) => boolean,
): boolean {
  for (let row = top; row < bottom; row += 1)
    for (let col = left; col < right; col += 1) if (test(col, row)) return true;
  return false;
}

function routedZoom(
  memo: BathyTileMemo,
  registry: BathyRegistry,
  { tiles, frame }: GridLayer,
  x: number,
  y: number,
): number | undefined {
  const route = routeTileMaybe(registry, "depth", frame.data.z, x, y);
  if (!route) throw new Error("bathymetry manifest has no depth layer for route");
  const zoomOf = ({ url, src }: TileRoute): number | undefined => {
    const tile = tiles.get(url);
    // Pixels are objects; "absent", "failed" and tiles never asked for are not, and give no zoom.
    if (typeof tile !== "object") return undefined;
    const up = memo.coarserBy(tile);
    // A coarser tile standing in by 4 levels for one at zoom 13 counts as 9. Otherwise the
    // source's own native zoom holds, which may differ from the zoom of the tile.
    return up > 0 ? src.z - up : src.nativeZ;
  };
  const { fallback } = route;
  // Follows the order of the reads: a fallback was asked for only where the first tile is absent.
  // A failed tile stays without a zoom, as it gave no depths.
  return zoomOf(route) ?? (tiles.get(route.url) === "absent" && fallback ? zoomOf(fallback) : undefined);
}
