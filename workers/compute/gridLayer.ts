// Reads one layer of the charts over a regular grid.
import { depthBuild, uncertaintySteps } from "../../src/chart/depth/depthBuild.ts";
import type { SourceMosaic } from "../../src/chart/depth/officialOverlay.ts";
import type { TilesByUrl } from "../../src/chart/depth/routedMosaics.ts";
import { withFailedCores } from "../../src/chart/frame/frameCores.ts";
import { chartReads, readRects } from "../../src/chart/frame/frameReads.ts";
import type { Mosaic } from "../../src/chart/frame/plannedFrame.ts";
import { elevationSteps, type GridPlan, planGrid } from "../../src/compute/depthWindow/gridPlan.ts";
import { finishWithPauses, type Pause, type StageClock } from "../../src/compute/workSteps.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { countReason, type ReasonCounts, reasonOf } from "../../src/data/failureWords.ts";
import { type Bbox, type Grid, tileBoundsAt } from "../../src/geo.ts";
import type { TilePixels } from "../chartData/portMessages.ts";

export type GridLayerName = "depth" | "uncertainty";

/** Null for a tile that the release does not have. */
export type ReadTilePixels = (
  url: string,
  signal: AbortSignal | undefined,
  absentOk: boolean,
) => Promise<TilePixels | null>;

export interface GridLayer {
  /** Metres at the middle of each cell; not a number where there is none. */
  readonly values: Float32Array;
  /**
   * Kept beside the values so that a caller can sample other places later; a caller without that
   * need may let their arrays go.
   */
  readonly mosaics: readonly Mosaic[];
  /**
   * Null for uncertainty, which has no official sources to tell apart.
   */
  readonly sourceMosaics: readonly SourceMosaic[] | null;
  readonly tiles: TilesByUrl;
  /** Some cell was read from the coarse base layer. */
  readonly baseFilled: boolean;
  readonly failedTiles: number;
  readonly failureReasons: ReasonCounts;
  /**
   * The plan with the areas of failed tiles worked in, not the one passed to readGridLayer.
   */
  readonly frame: GridPlan;
}

interface GridLayerOptions {
  readonly signal?: AbortSignal | undefined;
  readonly clock?: StageClock | undefined;
  /** Lets others have their turn between tiles, and while the cells are read. */
  readonly pause?: Pause | undefined;
  /** Is told of each tile that could not be read. */
  readonly failed?: (url: string, error: unknown) => void;
}

const noPause: Pause = async () => undefined;

/** A failed tile leaves a hole. Only being called off fails the whole. */
export async function readGridLayer(
  registry: BathyRegistry,
  plan: GridPlan,
  layer: GridLayerName,
  readTile: ReadTilePixels,
  { signal, clock, pause = noPause, failed }: GridLayerOptions = {},
): Promise<GridLayer> {
  // All tiles are settled before the mosaics are built, since building and sampling both depend on
  // which ones are absent or failed.
  const { tiles, failureReasons } = await readTiles(registry, plan, layer, readTile, signal, failed);
  // Runs a stage's generator to its end with pauses between steps. The time noted under a name
  // such as "depth.mosaics" includes those pauses.
  const timed = async <Result>(stage: string, steps: Generator<unknown, Result>): Promise<Result> => {
    const startedAt = clock?.now() ?? 0;
    const result = await finishWithPauses(steps, pause);
    clock?.add(`${layer}.${stage}`, clock.now() - startedAt);
    return result;
  };
  const built =
    layer === "depth"
      ? await timed("mosaics", depthBuild(registry, plan.data, tiles, "safety"))
      : { mosaics: await timed("mosaics", uncertaintySteps(registry, plan.data, tiles)), sourceMosaics: null };
  const { mosaics, sourceMosaics } = built;
  const is = (state: string) => (url: string) => tiles.get(url) === state;
  // Failed and absent tiles are told apart here: an absent one may be filled from elsewhere, but a
  // failed one must show as a hole, not as coarse depths passed off as the survey's.
  const rects = readRects(registry, plan.data, layer, is("failed"), is("absent"));
  const frame: GridPlan = { geo: plan.geo, data: withFailedCores(plan.data, rects) };
  // Must take frame and not plan, or the cells of failed tiles would be sampled as if nothing were
  // missing.
  const sampled = await timed("sample", elevationSteps(frame, mosaics));
  // Counts addresses, not cells or frame tiles: one lost tile gives 1, however many cells it
  // empties.
  const failedTiles = [...tiles.values()].filter((tile) => tile === "failed").length;
  return { ...sampled, mosaics, sourceMosaics, tiles, failedTiles, failureReasons, frame };
}

async function readTiles(
  registry: BathyRegistry,
  { data }: GridPlan,
  layer: GridLayerName,
  readTile: ReadTilePixels,
  signal: AbortSignal | undefined,
  failed: GridLayerOptions["failed"],
): Promise<Pick<GridLayer, "tiles" | "failureReasons">> {
  const tiles = new Map<string, TilePixels | "absent" | "failed">();
  const failureReasons: ReasonCounts = {};
  // Holds running reads by address. Several tiles can share a fallback, which is then read once
  // and, if it fails, counted once.
  const reads = new Map<string, Promise<void>>();
  const read = (url: string, absentOk: boolean): Promise<void> => {
    let running = reads.get(url);
    if (!running) {
      // Both outcomes settle the promise normally, so one bad tile does not end the Promise.all
      // below. Null pixels are noted as "absent".
      running = readTile(url, signal, absentOk).then(
        (pixels) => void tiles.set(url, pixels ?? "absent"),
        (error: unknown) => {
          // Comes before the counting, because a read that was called off is no failed tile and
          // must reject the whole.
          signal?.throwIfAborted();
          tiles.set(url, "failed");
          countReason(failureReasons, reasonOf(error));
          failed?.(url, error);
        },
      );
      // Stored before anything is awaited, so a second request for the same address finds it. The
      // absentOk of the first request holds for both.
      reads.set(url, running);
    }
    return running;
  };
  await Promise.all(
    [...chartReads(registry, data, layer)].map(async ([url, { absentOk, fallback }]) => {
      await read(url, absentOk);
      // The state can be looked up only after the first read has settled. A failed tile does not
      // ask for its fallback, which would hide the hole.
      if (tiles.get(url) === "absent" && fallback) await read(fallback.url, fallback.absentOk);
    }),
  );
  // The signal may fire while every read still succeeds; this check stops the work before the
  // costly building of mosaics.
  signal?.throwIfAborted();
  return { tiles, failureReasons };
}

/** Every tile that reads of a grid's depth and uncertainty may touch, with what it covers. */
export function gridReadUrls(registry: BathyRegistry, grid: Grid): { readonly url: string; readonly bounds: Bbox }[] {
  // Planned without an encFrame. Fallbacks are listed whether or not they will be needed, so a
  // read with one gives two entries, and a shared fallback appears several times. Callers that
  // need distinct addresses must remove the repeats.
  const { data } = planGrid(registry, grid);
  return (["depth", "uncertainty"] as const).flatMap((layer) =>
    [...chartReads(registry, data, layer)].flatMap(([url, { src, fallback }]) =>
      [{ url, src }, ...(fallback ? [fallback] : [])].map((tile) => ({
        url: tile.url,
        bounds: tileBoundsAt(tile.src.z, tile.src.x, tile.src.y),
      })),
    ),
  );
}
