// Turns depth tiles into centimetres as they come: the build that waits for the others finds them done.
import { decodeTileCm, intervalCm } from "../../../src/chart/depth/terrainTiles.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import { forEachEncMosaicTile, forEachMosaicTile } from "../../../src/chart/frame/mosaicWalk.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import type { TileRoute } from "../../../src/data/bathymetry/tileRouting.ts";
import { TILE } from "../../../src/data/tiles/tileGrid.ts";
import type { TilePixels } from "../../chartData/portMessages.ts";

/** By address, the metres that a code of each depth tile stands for. */
function depthIntervals(registry: BathyRegistry, frame: PlannedFrame): ReadonlyMap<string, number> {
  const intervals = new Map<string, number>();
  const add = ({ url, interval, fallback }: TileRoute) => {
    intervals.set(url, interval);
    if (fallback) add(fallback);
  };
  for (const mosaic of frame.mosaics) {
    forEachMosaicTile(registry, frame, mosaic, "depth", add);
    forEachEncMosaicTile(registry, frame, mosaic, ({ depth }) => add(depth));
  }
  return intervals;
}

export function decodeAhead(registry: BathyRegistry, frame: PlannedFrame): (url: string, tile: TilePixels) => void {
  let intervals: ReadonlyMap<string, number> | undefined;
  return (url, tile) => {
    intervals ??= depthIntervals(registry, frame);
    const interval = intervals.get(url);
    if (interval !== undefined && tile.length === 4 * TILE * TILE) decodeTileCm(tile, intervalCm(interval), url);
  };
}
