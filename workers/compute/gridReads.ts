// The charts as the compute worker reads grids of them, and what it keeps of them for each boat.
import { archiveChain } from "../../page/storage/blocks/archiveWalk.ts";
import { boatTiles } from "../../page/storage/blocks/keepSets.ts";
import type { MapGrid } from "../../src/compute/anchoring/heatGrid.ts";
import { API_ROOT } from "../../src/data/bathymetry/dataRoots.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { tileKeyOf } from "../../src/data/blocks/tileKey.ts";
import type { ChartData } from "../chartData/chartData.ts";
import {
  type ElevationRead,
  fetchElevation,
  fetchUncertainty,
  type GridReadOptions,
  type UncertaintyRead,
} from "./depthGrids.ts";
import { gridReadUrls } from "./gridLayer.ts";

export interface GridReads {
  manifest(): Promise<BathyRegistry>;
  elevation(registry: BathyRegistry, grid: MapGrid, options: GridReadOptions): Promise<ElevationRead>;
  uncertainty(registry: BathyRegistry, grid: MapGrid, options: GridReadOptions): Promise<UncertaintyRead>;
  /** The addresses of all that these reads may touch. */
  tilesOf(registry: BathyRegistry, grid: MapGrid): readonly string[];
  /** Keeps tiles on the device for a boat; null lets them go. */
  keepTiles(boat: string, urls: readonly string[] | null): void;
  /** Whether the last answer for a tile came from an older release. */
  isOlder(url: string): boolean;
  /** Whether none of the tiles that failed is worth another try. */
  isFinal(urls: readonly string[]): boolean;
}

export function gridReads({ tiles, manifests, blocks }: ChartData): GridReads {
  return {
    manifest: () => manifests.current(),
    elevation: (registry, grid, options) => fetchElevation(tiles, registry, grid, options),
    uncertainty: (registry, grid, options) => fetchUncertainty(tiles, registry, grid, options),
    tilesOf: (registry, grid) => [...new Set(gridReadUrls(registry, grid).map(({ url }) => url))],
    keepTiles: (boat, urls) => {
      const who = `boat:${boat}`;
      tiles.noteFootprint(who, urls);
      const keys = urls?.flatMap((url) => {
        const chain = archiveChain(url);
        const key = chain.length > 0 ? undefined : tileKeyOf(url, API_ROOT);
        return key ? [key] : chain;
      });
      boatTiles(who, keys ?? null, blocks);
    },
    isOlder: (url) => tiles.isOlder(url),
    isFinal: (urls) => tiles.failures.isFinal(urls),
  };
}
