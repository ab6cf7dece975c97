// Depths and uncertainties composed for the window's grids, and kept while their tiles stay the same.
import { buildDepthMosaics, buildUncertaintyMosaics } from "../../chart/depth/depthBuild.ts";
import type { TileBytes } from "../../chart/depth/terrainTiles.ts";
import { inRects } from "../../chart/depthSample.ts";
import { failedRectsLonLat, withFailedCores } from "../../chart/frame/frameCores.ts";
import { samplePos } from "../../chart/frame/frameGeometry.ts";
import type { EncFrame } from "../../chart/frame/framePlan.ts";
import { type ChartRead, chartReads, readRects } from "../../chart/frame/frameReads.ts";
import type { GridSampler } from "../../chart/frame/plannedFrame.ts";
import { type GridPlan, gridElevations, planGrid } from "../../compute/depthWindow/gridPlan.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { manifestVersion } from "../../data/bathymetry/registryVersion.ts";
import type { TileKey } from "../../data/blocks/tileKey.ts";
import { type Bbox, gridKey, type MapGrid } from "../../geo.ts";
import type { ReaderBlocks } from "../coreBlocks/blockUse.ts";
import type { DepthTiles, FoundTile } from "./depthTiles.ts";

export type LayerName = "depth" | "uncertainty";

export interface SampledLayer {
  /** No other layer has it. */
  readonly number: number;
  readonly sampler: GridSampler;
  /** Metres for each cell, not a number where there is none. */
  readonly values: Float32Array;
  readonly hasData: boolean;
  /** Where reads failed. */
  readonly failedAreas: readonly Bbox[];
  /** Some cell has no value for it. */
  readonly failed: boolean;
}

/** By name. */
export type WantedTiles = ReadonlyMap<string, TileKey>;

interface LayerPlan {
  readonly plan: GridPlan;
  readonly reads: ReadonlyMap<string, ChartRead>;
}

interface KeptLayer {
  readonly layer: SampledLayer;
  /** The tiles that it was made of. */
  readonly madeOf: string;
  readonly asked: WantedTiles;
  /** The blocks' version under which all its tiles were there; nothing where some read failed. */
  wholeAt: number | undefined;
}

/** The tide frame that official depths are brought from: other layers than depths have none. */
export const frameKey = ({ z0, datum }: EncFrame): string => `${z0}|${datum ?? ""}`;

export class DepthLayers {
  /** The tiles of all layers asked for in this step, the first layer's first. */
  readonly wanted = new Map<string, TileKey>();
  readonly #blocks: Pick<ReaderBlocks, "version">;
  readonly #tiles: DepthTiles;
  readonly #layers = new Map<string, KeptLayer>();
  readonly #plans = new Map<string, LayerPlan>();
  readonly #used = new Set<string>();
  #count = 0;

  constructor(blocks: Pick<ReaderBlocks, "version">, tiles: DepthTiles) {
    this.#blocks = blocks;
    this.#tiles = tiles;
  }

  get held(): { readonly layers: number; readonly plans: number } {
    return { layers: this.#layers.size, plans: this.#plans.size };
  }

  /** Nothing while some of its tiles are on the way or still to be decoded. */
  read(registry: BathyRegistry, grid: MapGrid, name: LayerName, encFrame?: EncFrame): SampledLayer | undefined {
    const key = [manifestVersion(registry), gridKey(grid), encFrame ? frameKey(encFrame) : "", name].join(" ");
    this.#used.add(key);
    const kept = this.#layers.get(key);
    if (kept?.wholeAt === this.#blocks.version) {
      this.#want(kept.asked);
      return kept.layer;
    }
    const planned = this.#planOf(key, registry, grid, name, encFrame);
    const asked = new Map<string, TileKey>();
    const found = this.#findAll(planned.reads, asked);
    this.#want(asked);
    const states = [...found.values()];
    if (states.includes("pending")) return undefined;
    const wholeAt = states.includes("failed") ? undefined : this.#blocks.version;
    const madeOf = states.map((tile) => (typeof tile === "string" ? tile : tile.id)).join(" ");
    if (kept?.madeOf === madeOf) {
      kept.wholeAt = wholeAt;
      return kept.layer;
    }
    const pixels = this.#pixelsOf(found);
    if (!pixels || !this.#tiles.takeUnit()) return undefined;
    this.#count += 1;
    const layer = composed(registry, planned.plan, name, pixels, this.#count);
    this.#layers.set(key, { layer, madeOf, asked, wholeAt });
    return layer;
  }

  #want(asked: WantedTiles): void {
    for (const [name, key] of asked) this.wanted.set(name, key);
  }

  #planOf(key: string, registry: BathyRegistry, grid: MapGrid, name: LayerName, encFrame?: EncFrame): LayerPlan {
    let planned = this.#plans.get(key);
    if (!planned) {
      const plan = planGrid(registry, grid, encFrame);
      planned = { plan, reads: chartReads(registry, plan.data, name) };
      this.#plans.set(key, planned);
    }
    return planned;
  }

  /** By address, with the fallbacks of absent tiles. */
  #findAll(reads: LayerPlan["reads"], asked: Map<string, TileKey>): Map<string, FoundTile> {
    const found = new Map<string, FoundTile>();
    for (const [url, { absentOk, fallback }] of reads) {
      const tile = this.#tiles.find(url, absentOk, asked);
      found.set(url, tile);
      if (tile === "absent" && fallback)
        found.set(fallback.url, this.#tiles.find(fallback.url, fallback.absentOk, asked));
    }
    return found;
  }

  /** Nothing while one is still to be decoded. Each is asked for, so that none is let go meanwhile. */
  #pixelsOf(found: ReadonlyMap<string, FoundTile>): Map<string, TileBytes | "absent" | "failed"> | undefined {
    const pixels = new Map<string, TileBytes | "absent" | "failed">();
    let isWhole = true;
    for (const [url, tile] of found) {
      if (tile === "pending") continue;
      const bytes = typeof tile === "string" ? tile : this.#tiles.pixels(tile);
      if (bytes === undefined) isWhole = false;
      else pixels.set(url, bytes);
    }
    return isWhole ? pixels : undefined;
  }

  begin(): void {
    this.wanted.clear();
    this.#used.clear();
  }

  /** Drops what this step did not ask for. */
  end(): void {
    for (const kept of [this.#layers, this.#plans]) {
      for (const key of kept.keys()) if (!this.#used.has(key)) kept.delete(key);
    }
  }

  release(): void {
    this.#layers.clear();
    this.#plans.clear();
  }
}

function composed(
  registry: BathyRegistry,
  { geo, data }: GridPlan,
  name: LayerName,
  pixels: ReadonlyMap<string, TileBytes | "absent" | "failed">,
  number: number,
): SampledLayer {
  const mosaics =
    name === "depth"
      ? buildDepthMosaics(registry, data, pixels).mosaics
      : buildUncertaintyMosaics(registry, data, pixels);
  const is = (state: string) => (url: string) => pixels.get(url) === state;
  const rects = readRects(registry, data, name, is("failed"), is("absent"));
  const frame = { geo, data: withFailedCores(data, rects) };
  const { values } = gridElevations(frame, mosaics);
  return {
    number,
    sampler: { frame, mosaics },
    values,
    hasData: values.some((value) => !Number.isNaN(value)),
    failedAreas: failedRectsLonLat(data, rects),
    failed:
      rects.length > 0 &&
      values.some((value, at) => {
        if (!Number.isNaN(value)) return false;
        return inRects(rects, ...samplePos(geo, at % geo.width, Math.floor(at / geo.width)));
      }),
  };
}
