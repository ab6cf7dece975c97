// The charts as the compute worker reads grids of them, and what it keeps of them for each boat.

import { API_ROOT } from "../../src/data/bathymetry/dataRoots.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { isLasting } from "../../src/data/blocks/fetchFailed.ts";
import { tileKeyOf } from "../../src/data/blocks/tileKey.ts";
import { plainWords, reasonOf } from "../../src/data/failureWords.ts";
import type { MapGrid } from "../../src/geo.ts";
import { t } from "../../src/i18n/index.ts";
import { archiveChain } from "../../storage/blocks/archiveWalk.ts";
import { boatTiles } from "../../storage/blocks/keepSets.ts";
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
}

/** The charted water of a grid. */
export interface WaterRead extends ElevationRead {
  /** How uncertain each cell's depth is; null where that could not be read. */
  readonly sigma: Float32Array | null;
  readonly sigmaFailures: readonly string[];
}

/** Throws what kept the depths from being read, or the signal's reason. They serve without their uncertainty. */
export async function readWater(
  reads: Pick<GridReads, "elevation" | "uncertainty">,
  registry: BathyRegistry,
  grid: MapGrid,
  { encFrame, ...options }: GridReadOptions,
): Promise<WaterRead> {
  const [read, uncertainty] = await Promise.all([
    reads.elevation(registry, grid, { ...options, encFrame }),
    reads.uncertainty(registry, grid, options).catch((error: unknown) => {
      options.signal?.throwIfAborted();
      const failures = [plainWords(error, t("compute.sigmaUnavailable"))];
      return { sigma: null, failures, mayCome: !isLasting(reasonOf(error)) };
    }),
  ]);
  const { sigma, failures: sigmaFailures, mayCome } = uncertainty;
  return { ...read, sigma, sigmaFailures, mayCome: read.mayCome || mayCome };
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
  };
}
