// Routes of the official chart rows over a tile, and the zooms that all rows together reach.
import { type Bbox, bboxIntersects, lonInBbox } from "../../geo.ts";
import type { BathyRegistry } from "./registry.ts";
import type { BathyRow } from "./registryRow.ts";
import {
  absentAllowed,
  type BathyLayer,
  regionsForTile,
  rowTileUrl,
  surveyTileZoom,
  type TileRoute,
  tileSourceForRow,
} from "./tileRouting.ts";

export interface EncRoute {
  readonly row: BathyRow;
  readonly sourceIndex: number;
  readonly surveyIndex: number;
  readonly label: string;
  readonly depth: TileRoute;
  readonly uncertainty: TileRoute;
  readonly coverage: TileRoute;
  readonly contour?: TileRoute;
}

/** The route of one layer of a tile in one row. */
export function routeRowTile(
  registry: BathyRegistry,
  row: BathyRow,
  layer: BathyLayer,
  z: number,
  x: number,
  y: number,
): TileRoute | undefined {
  const src = tileSourceForRow(row, z, x, y);
  const url = rowTileUrl(registry, row, layer, src.z, src.x, src.y);
  if (url === undefined) return undefined;
  const interval = row.interval ?? registry.interval;
  return { src, url, interval, absentOk: absentAllowed(registry, src), fallback: null };
}

/** In the order of the rows. */
export function encTileRoutes(registry: BathyRegistry, z: number, x: number, y: number): EncRoute[] {
  return regionsForTile(registry, z, x, y, "enc").flatMap((row) => {
    const route = (layer: BathyLayer) => routeRowTile(registry, row, layer, z, x, y);
    const [depth, uncertainty, coverage, contour] = [
      route("depth"),
      route("uncertainty"),
      route("coverage"),
      route("contour"),
    ];
    if (!row.enc || !depth || !uncertainty || !coverage) return [];
    const { sourceIndex, surveyIndex, label } = row.enc;
    const lines = contour ? { contour: { ...contour, absentOk: true } } : {};
    return [{ row, sourceIndex, surveyIndex, label, depth, uncertainty, coverage, ...lines }];
  });
}

/** The zoom at which a tile is composed: that of its deepest source. */
export function composedTileZoom(registry: BathyRegistry, z: number, x: number, y: number): number {
  const official = encTileRoutes(registry, z, x, y).flatMap(({ depth, coverage }) => [depth.src.z, coverage.src.z]);
  return Math.max(surveyTileZoom(registry, z, x, y), ...official);
}

/** The deepest zoom of the rows within reach; where one of them cannot be read, at least the registry's. */
function deepest(registry: BathyRegistry, reached: (bounds: Bbox) => boolean): number {
  const { baseMaxzoom, maxzoom, regions, refused = [] } = registry;
  const zooms = regions.filter(({ bounds }) => reached(bounds)).map((row) => row.maxzoom);
  return Math.max(baseMaxzoom, ...zooms, refused.some(({ bounds }) => reached(bounds)) ? maxzoom : 0);
}

export function maxzoomAt(registry: BathyRegistry, lon: number, lat: number): number {
  return deepest(registry, (bounds) => bounds[1] <= lat && lat <= bounds[3] && lonInBbox(lon, bounds));
}

export function maxzoomInBbox(registry: BathyRegistry, box: Bbox): number {
  return deepest(registry, (bounds) => bboxIntersects(bounds, box));
}
