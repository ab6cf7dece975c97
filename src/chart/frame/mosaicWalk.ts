// Visits the tiles that a mosaic is filled from.
import { type EncRoute, encTileRoutes } from "../../data/bathymetry/officialRouting.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { type BathyLayer, routeTileMaybe, type TileRoute } from "../../data/bathymetry/tileRouting.ts";
import { TILE, wrapTileX } from "../../data/tiles/tileGrid.ts";
import { mosaicOrigin } from "../depthSample.ts";
import type { MosaicLayout, SampledFrame } from "./plannedFrame.ts";

/** `tx` is the column counted on across the antimeridian, `x` the tile's own. */
export function walkMosaicTiles(
  frame: SampledFrame,
  mosaic: MosaicLayout,
  visit: (tx: number, x: number, ty: number) => void,
): void {
  const { zs, w, h } = mosaic;
  const { gx0, gy0 } = mosaicOrigin(frame, mosaic);
  const last = Math.min(2 ** zs - 1, Math.floor((gy0 + h - 1) / TILE));
  for (let ty = Math.max(0, Math.floor(gy0 / TILE)); ty <= last; ty += 1) {
    for (let tx = Math.floor(gx0 / TILE); tx <= Math.floor((gx0 + w - 1) / TILE); tx += 1) {
      visit(tx, wrapTileX(tx, zs), ty);
    }
  }
}

/** Every tile for which the surveys or the base have that layer. */
export function forEachMosaicTile(
  registry: BathyRegistry,
  frame: SampledFrame,
  mosaic: MosaicLayout,
  layer: BathyLayer,
  visit: (route: TileRoute, tx: number, ty: number) => void,
): void {
  walkMosaicTiles(frame, mosaic, (tx, x, ty) => {
    const route = routeTileMaybe(registry, layer, mosaic.zs, x, ty);
    if (route) visit(route, tx, ty);
  });
}

/** Every official chart over every tile. */
export function forEachEncMosaicTile(
  registry: BathyRegistry,
  frame: SampledFrame,
  mosaic: MosaicLayout,
  visit: (route: EncRoute, tx: number, ty: number) => void,
): void {
  walkMosaicTiles(frame, mosaic, (tx, x, ty) => {
    for (const route of encTileRoutes(registry, mosaic.zs, x, ty)) visit(route, tx, ty);
  });
}
