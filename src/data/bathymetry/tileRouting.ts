// Where each layer of a depth tile comes from: a survey row or the base layer, the tile itself or an ancestor.
import { type Bbox, tileBoundsAt } from "../../geo.ts";
import { BATHY_API } from "./dataRoots.ts";
import { officialIn } from "./officialAreas.ts";
import type { BathyRegistry } from "./registry.ts";
import type { BathyRow } from "./registryRow.ts";

export type BathyLayer = "depth" | "uncertainty" | "coverage" | "contour";

/** The tile that holds the data. */
export interface SourceTile {
  readonly z: number;
  readonly x: number;
  readonly y: number;
  /** The zoom at which the data is native. */
  readonly nativeZ: number;
  /** None for the base layer. */
  readonly row: BathyRow | null;
}

export interface TileRoute {
  readonly src: SourceTile;
  readonly url: string;
  /** Metres a code. */
  readonly interval: number;
  /** An absent tile is a hole, not a failure. */
  readonly absentOk: boolean;
  /** What to read when the tile is absent. */
  readonly fallback: TileRoute | null;
}

export type SourceType = BathyRow["sourceType"];

/** Addresses of tiles in areas that this build cannot read begin with it. Nobody fetches them. */
export const REFUSED_URL = "refused:";

// Rows over a tile

// Both run over every row for every tile of a composed frame: indices are several times faster than destructuring. A row
// that crosses 180° ends or begins beyond it, where the tiles of that side lie one turn on or back.

/** Whether the row's bounds hold the middle of a tile. */
function holdsCentre(row: Bbox, tile: Bbox): boolean {
  const lon = (tile[0] + tile[2]) / 2;
  const lat = (tile[1] + tile[3]) / 2;
  if (!(row[1] <= lat && lat < row[3])) return false;
  return (row[0] <= lon && lon < row[2]) || lon + 360 < row[2] || row[0] <= lon - 360;
}

function overlaps(row: Bbox, tile: Bbox): boolean {
  if (!(tile[3] > row[1] && tile[1] < row[3])) return false;
  return (tile[2] > row[0] && tile[0] < row[2]) || tile[0] + 360 < row[2] || row[0] < tile[2] - 360;
}

/** The row that a tile belongs to: the first that holds its middle, else the first that overlaps it. */
export function regionForTile(
  { regions }: BathyRegistry,
  z: number,
  x: number,
  y: number,
  type: SourceType = "sdb",
): BathyRow | undefined {
  if (regions.length === 0) return undefined;
  const tile = tileBoundsAt(z, x, y);
  let over: BathyRow | undefined;
  for (const row of regions) {
    if (row.sourceType !== type || !overlaps(row.bounds, tile)) continue;
    if (holdsCentre(row.bounds, tile)) return row;
    over ??= row;
  }
  return over;
}

/** Every row that meets a tile deeper than the base layer. */
export function regionsForTile(
  { regions, baseMaxzoom }: BathyRegistry,
  z: number,
  x: number,
  y: number,
  type: SourceType,
): BathyRow[] {
  if (z <= baseMaxzoom) return [];
  const tile = tileBoundsAt(z, x, y);
  return regions.filter((row) => row.sourceType === type && officialIn([row], tile));
}

/** The id of the row at the tile's middle that this build cannot read. */
export function refusedRowAt({ refused }: BathyRegistry, z: number, x: number, y: number): string | undefined {
  if (!refused) return undefined;
  const tile = tileBoundsAt(z, x, y);
  return refused.find(({ bounds }) => holdsCentre(bounds, tile))?.id;
}

// Source tiles

function baseAncestor({ baseMaxzoom }: BathyRegistry, z: number, x: number, y: number): SourceTile {
  const up = Math.max(0, z - baseMaxzoom);
  return { z: z - up, x: x >> up, y: y >> up, nativeZ: baseMaxzoom, row: null };
}

export function tileSourceForRow(row: BathyRow, z: number, x: number, y: number): SourceTile {
  const up = Math.max(0, z - row.maxzoom);
  return { z: z - up, x: x >> up, y: y >> up, nativeZ: row.maxzoom, row };
}

/** Where a tile's survey or base data lies: from the tile upwards, the first that a row's own zooms reach. */
export function tileSource(registry: BathyRegistry, z: number, x: number, y: number): SourceTile {
  // Every row reaches deeper than the base layer, so each turn ends at a coarser zoom above it.
  for (let [tz, tx, ty] = [z, x, y]; tz > registry.baseMaxzoom; ) {
    const row = regionForTile(registry, tz, tx, ty);
    if (!row) break;
    if (tz <= row.maxzoom) return { z: tz, x: tx, y: ty, nativeZ: tz === z ? row.maxzoom : tz, row };
    ({ z: tz, x: tx, y: ty } = tileSourceForRow(row, tz, tx, ty));
  }
  return baseAncestor(registry, z, x, y);
}

// Addresses

function tileUrl(registry: BathyRegistry, template: string, z: number, x: number, y: number): string {
  const path = template.replace("{z}", `${z}`).replace("{x}", `${x}`).replace("{y}", `${y}`);
  return `${registry.public?.root ?? BATHY_API}/${path}`;
}

export function tileUrlMaybe(
  registry: BathyRegistry,
  layer: BathyLayer,
  z: number,
  x: number,
  y: number,
  row: BathyRow | null,
): string {
  const base = z <= registry.baseMaxzoom;
  const template = (base ? registry.baseLayers : (row?.layers ?? registry.layers))[layer];
  if (template === undefined) throw new Error(`bathymetry manifest has no ${layer} layer`);
  const url = tileUrl(registry, template, z, x, y);
  if (!base || registry.baseVersion === undefined) return url;
  return `${url}${url.includes("?") ? "&" : "?"}v=${registry.baseVersion}`;
}

/** From the row's own layers only. */
export function rowTileUrl(
  registry: BathyRegistry,
  row: BathyRow,
  layer: BathyLayer,
  z: number,
  x: number,
  y: number,
): string | undefined {
  const template = row.layers?.[layer];
  return template === undefined ? undefined : tileUrl(registry, template, z, x, y);
}

// Routes

/** Whether an absent tile is a hole rather than a failure. */
export function absentAllowed(registry: BathyRegistry, { row }: Pick<SourceTile, "row">): boolean {
  return row ? !row.complete : registry.public !== undefined || registry.basePartial === true;
}

function routeOf(registry: BathyRegistry, layer: BathyLayer, src: SourceTile): TileRoute {
  const own = src.row?.interval ?? registry.interval;
  return {
    src,
    url: tileUrlMaybe(registry, layer, src.z, src.x, src.y, src.row),
    interval: src.z <= registry.baseMaxzoom ? registry.baseInterval : own,
    absentOk: absentAllowed(registry, src),
    fallback: null,
  };
}

/** The route of one layer of a tile. */
export function routeTileMaybe(
  registry: BathyRegistry,
  layer: BathyLayer,
  z: number,
  x: number,
  y: number,
): TileRoute | undefined {
  if (layer === "coverage") return undefined;
  const src = tileSource(registry, z, x, y);
  const { row } = src;
  const refused = !row && z > registry.baseMaxzoom ? refusedRowAt(registry, z, x, y) : undefined;
  if (refused !== undefined) {
    if (layer === "contour") return undefined;
    return {
      src: { z, x, y, nativeZ: z, row: null },
      url: `${REFUSED_URL}${encodeURIComponent(refused)}/${z}/${x}/${y}`,
      interval: registry.interval,
      absentOk: false,
      fallback: null,
    };
  }
  if (layer === "contour") {
    if (!row?.layers?.contour || src.z !== z) return undefined;
    return { ...routeOf(registry, layer, src), absentOk: true };
  }
  if (!row) return layer === "uncertainty" ? undefined : routeOf(registry, layer, src);
  const route = routeOf(registry, layer, src);
  if (row.complete || layer === "uncertainty") return route;
  return { ...route, fallback: routeOf(registry, layer, baseAncestor(registry, z, x, y)) };
}

/** The zoom at which a tile's survey or base data is composed. */
export function surveyTileZoom(registry: BathyRegistry, z: number, x: number, y: number): number {
  const src = tileSource(registry, z, x, y);
  return !src.row && z > registry.baseMaxzoom && refusedRowAt(registry, z, x, y) !== undefined ? z : src.z;
}
