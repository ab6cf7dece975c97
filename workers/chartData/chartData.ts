// The chart data of the page, of which there is one: the compute worker's, or that of a viewer's data worker.

import { API_ROOT } from "../../src/data/bathymetry/dataRoots.ts";
import { RELIEF_ROOT } from "../../src/data/reliefRoot.ts";
import { type BlockClient, blockClient } from "../../storage/blocks/blockClient.ts";
import { BathyManifests } from "./bathyManifest.ts";
import { BathyTileMemo } from "./bathyTileMemo.ts";
import type { TileDecoder } from "./tileBodies.ts";

export interface ChartData {
  readonly blocks: BlockClient;
  readonly tiles: BathyTileMemo;
  readonly manifests: BathyManifests;
}

export interface ChartDataOptions {
  readonly blocks?: BlockClient;
  readonly root?: string;
  readonly reliefRoot?: string;
  /** Decodes elsewhere than in this thread. */
  readonly decode?: TileDecoder;
}

export function openChartData({
  blocks = blockClient(),
  root = API_ROOT,
  reliefRoot = RELIEF_ROOT,
  decode,
}: ChartDataOptions = {}): ChartData {
  return {
    blocks,
    tiles: new BathyTileMemo({ blocks, root, reliefRoot }, decode),
    manifests: new BathyManifests(blocks),
  };
}
