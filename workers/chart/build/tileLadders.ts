// The tiles of the same source that can replace a depth tile which is not there: coarser ones above it, finer ones below.
import { routeRowTile } from "../../../src/data/bathymetry/officialRouting.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import type { BathyRow } from "../../../src/data/bathymetry/registryRow.ts";
import {
  type BathyLayer,
  routeTileMaybe,
  rowTileUrl,
  type SourceTile,
  type TileRoute,
} from "../../../src/data/bathymetry/tileRouting.ts";

export interface FinerRoute {
  readonly route: TileRoute;
  /** Its place among the tiles below, from the north-west. */
  readonly qx: number;
  readonly qy: number;
}

export interface FinerLadder {
  readonly routes: readonly FinerRoute[];
  /** By how many zooms they are finer. */
  readonly levels: number;
  /** They tell where a chart covers the ground, not how deep it is. */
  readonly coverage: boolean;
  /** The tile that they replace. */
  readonly src: SourceTile;
  readonly interval: number;
}

/** The layer of an official chart that has this address for a tile. */
function layerOf(
  registry: BathyRegistry,
  row: BathyRow,
  { z, x, y }: SourceTile,
  url: string,
  layers: readonly BathyLayer[],
): BathyLayer | undefined {
  return layers.find((layer) => rowTileUrl(registry, row, layer, z, x, y) === url);
}

/** The nearest first. */
export function coarserRoutes(registry: BathyRegistry, src: SourceTile, url: string): TileRoute[] {
  const { row, z, x, y } = src;
  const routes: TileRoute[] = [];
  if (row?.enc) {
    const layer = layerOf(registry, row, src, url, ["depth", "coverage", "uncertainty"]);
    for (let up = 1; layer && z - up > registry.baseMaxzoom; up += 1) {
      const route = routeRowTile(registry, row, layer, z - up, x >> up, y >> up);
      if (route) routes.push(route);
    }
    return routes;
  }
  for (let zoom = z - 1; zoom >= registry.minzoom; ) {
    const route = routeTileMaybe(registry, "depth", zoom, x >> (z - zoom), y >> (z - zoom));
    if (!route || route.src.row?.id !== row?.id) break;
    routes.push(route);
    zoom = Math.min(zoom, route.src.z) - 1;
  }
  return routes;
}

/** Nothing unless every tile below is native there, and of the same source. */
export function finerRoutes(
  registry: BathyRegistry,
  src: SourceTile,
  url: string,
  levels = 1,
): FinerLadder | undefined {
  const { row } = src;
  const layer = row?.enc ? layerOf(registry, row, src, url, ["depth", "coverage"]) : "depth";
  if (!row || !layer) return undefined;
  const side = 2 ** levels;
  const z = src.z + levels;
  const routes: FinerRoute[] = [];
  for (let qy = 0; qy < side; qy += 1) {
    for (let qx = 0; qx < side; qx += 1) {
      const [x, y] = [src.x * side + qx, src.y * side + qy];
      const route = row.enc ? routeRowTile(registry, row, layer, z, x, y) : routeTileMaybe(registry, layer, z, x, y);
      if (route?.src.row?.id !== row.id || route.src.z !== z) return undefined;
      routes.push({ route, qx, qy });
    }
  }
  const interval = routes.at(-1)?.route.interval ?? registry.interval;
  return { routes, levels, coverage: layer === "coverage", src, interval };
}
