// The charted hazards, areas and structures of a box, out of the release's chart features.

import { type AreaObstacle, noAnchorAreas, structuresAndLanes } from "../../src/compute/anchoring/areaObstacles.ts";
import type { ChartedObstacles } from "../../src/compute/anchoring/heatGrid.ts";
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import type { TileKey } from "../../src/data/blocks/tileKey.ts";
import { countReason, type ReasonCounts } from "../../src/data/failureWords.ts";
import { type ChartedHazard, featureBbox, noticeHazardPoints } from "../../src/data/features/chartedHazards.ts";
import type { ChartFeature } from "../../src/data/features/feature.ts";
import {
  CHART_FEATURES,
  type FeaturesLayer,
  type FeaturesMeta,
  MARK_LAYERS,
} from "../../src/data/features/featuresProduct.ts";
import type { TiledManifest } from "../../src/data/features/tiledManifest.ts";
import { type Bbox, bboxesCover, bboxIntersects } from "../../src/geo.ts";
import { t } from "../../src/i18n/index.ts";
import type { BlockClient } from "../../storage/blocks/blockClient.ts";
import { TiledProductReader } from "../../storage/products/tiledProductReader.ts";

export interface HazardSweepOptions {
  readonly signal?: AbortSignal | undefined;
  /**
   * The two users of this set it apart: BoatHazards asks with "boat", ViewHazards with "own".
   */
  readonly cls?: ReadClass;
  /** Told which tiles are read, before they are. */
  readonly onTiles?: (keys: readonly TileKey[]) => void;
}

/** Reads the chart features of an area, as far as they can be had. */
export interface FeatureSource {
  /**
   * A rejection is not caught in sweepHazards or readChartHazards; it goes on to BoatHazards and
   * ViewHazards, which warn unless they called the read off themselves.
   */
  sweep(
    box: Bbox,
    options: HazardSweepOptions & { readonly layers: readonly FeaturesLayer[] },
  ): Promise<{
    /**
     * Null means that nothing can be said about the box, not that it is empty.
     */
    readonly manifest: Pick<TiledManifest<FeaturesLayer, FeaturesMeta>, "layers" | "meta"> | null;
    readonly tiles: Readonly<Partial<Record<FeaturesLayer, readonly (readonly ChartFeature[])[]>>>;
    readonly failures: readonly string[];
    readonly failureReasons: ReasonCounts;
  }>;
}

/** The release's chart features. Those whose source is no official chart are marked as such. */
export function chartHazardReader(client?: BlockClient): FeatureSource {
  return new TiledProductReader({ ...CHART_FEATURES, label: "charted-hazard" }, client);
}

export interface HazardSweep {
  /** Each feature once. */
  readonly official: readonly ChartFeature[];
  readonly osm: readonly ChartFeature[];
  /** Nothing is missing. */
  readonly covered: boolean;
  /** Words for what is missing. */
  readonly failures: readonly string[];
  readonly failureReasons: ReasonCounts;
  /** What to credit each source with. */
  readonly srcNames: ReadonlyMap<string, string>;
}

/** `wholeTiles`: also the features of the tiles that lie outside the box. */
export async function sweepHazards(
  source: FeatureSource,
  box: Bbox,
  { wholeTiles = false, ...options }: HazardSweepOptions & { readonly wholeTiles?: boolean } = {},
): Promise<HazardSweep> {
  // `read` is what remains beside the manifest and the tiles: the failures and their reasons.
  const { manifest, tiles, ...read } = await source.sweep(box, { ...options, layers: MARK_LAYERS });
  // Without a manifest the answer is uncovered even if the source named no failure, or an empty
  // list would pass for water without hazards.
  if (!manifest) return { official: [], osm: [], covered: false, ...read, srcNames: new Map() };
  // Both are copied because `lacks` adds to them, and the source's own result must stay as it was.
  const failures = [...read.failures];
  const failureReasons = { ...read.failureReasons };
  // Words and reason go in together, so that two lacks give two failures and { missing: 2 }.
  const lacks = (words: string) => {
    failures.push(words);
    countReason(failureReasons, "missing");
  };
  // Has a side effect: a layer that is not published is added to the failures.
  const featuresOf = (layer: (typeof MARK_LAYERS)[number]): ChartFeature[] => {
    if (manifest.layers[layer] === "") lacks(t("data.layerNotPublished", { layer }));
    // A feature that reaches over several tiles comes with each of them. The first copy stays, and
    // the order is that of the tiles. Ids are compared within one layer, so the same id may stand
    // in both official and osm.
    const byId = new Map<string | number, ChartFeature>();
    for (const feature of (tiles[layer] ?? []).flat()) {
      if (!byId.has(feature.id) && (wholeTiles || bboxIntersects(box, featureBbox(feature))))
        byId.set(feature.id, feature);
    }
    return [...byId.values()];
  };
  // Both layers must be gone through before `covered` is worked out below, since each may still
  // add a failure.
  const official = featuresOf("official");
  const osm = featuresOf("osm");
  const { global, regions, srcNames } = manifest.meta;
  // The regions count together: a box across the seam of two of them is covered, though neither
  // holds it alone. Features found in an uncovered box are still given.
  if (!global && !bboxesCover(regions, box)) lacks(t("data.hazardsNotPublishedHere"));
  // Anything the source failed to read counts here too, not just what `lacks` added.
  return { official, osm, covered: failures.length === 0, failures, failureReasons, srcNames };
}

export interface ChartedHazards extends ChartedObstacles {
  readonly hazards: readonly ChartedHazard[];
  readonly noAnchor: readonly AreaObstacle[];
  readonly structures: readonly AreaObstacle[];
  /**
   * False means that the lists may be short; what stands in them can still be used.
   */
  readonly complete: boolean;
  readonly failures: readonly string[];
  readonly failureReasons: ReasonCounts;
}

/**
 * BoatHazards and ViewHazards know no more of the source than this, so a plain function can take
 * its place in tests.
 */
export type ReadHazards = (box: Bbox, options: HazardSweepOptions) => Promise<ChartedHazards>;

export const readChartHazards =
  (source: FeatureSource): ReadHazards =>
  async (box, options) => {
    // `wholeTiles` is not set, so features outside the box are dropped before the three lists are
    // made.
    const sweep = await sweepHazards(source, box, options);
    return {
      hazards: noticeHazardPoints(sweep, box),
      noAnchor: noAnchorAreas(sweep),
      structures: structuresAndLanes(sweep),
      complete: sweep.covered,
      failures: sweep.failures,
      failureReasons: sweep.failureReasons,
    };
  };
