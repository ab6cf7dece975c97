// How deep it is at a spot of the chart, or why there is no figure, and what is charted there.
import type { ChartedObject } from "../../../src/data/charts/chartedObjects.ts";
import type { OfficialSpot } from "../../../src/data/charts/officialSpot.ts";

/** The keel may touch at low water within what the depth is uncertain by. Metres. */
export interface UncertainDepth {
  readonly sigma: number;
  readonly draft: number;
}

export type SpotStatus =
  | { readonly kind: "not-loaded" | "tide-pending" | "tide-failed" | "no-data" | "land" }
  /** `isCharted`: there is an official chart of the place, without depths there. */
  | { readonly kind: "no-chart"; readonly isCharted: boolean }
  | {
      readonly kind: "depth";
      readonly depthM: number;
      readonly uncertain?: UncertainDepth;
      /** Who measured it. */
      readonly source?: string;
      /** No tide applies: it counts from what its source does. */
      readonly hasTide: boolean;
    }
  | {
      readonly kind: "charted";
      readonly spot: OfficialSpot;
      /** Of the water above the chart's datum; null: no tide can be added. */
      readonly levelM: number | null;
      /** Null: the depth within the charted area is not known. */
      readonly shownM: number | null;
      /** A survey knows the depth better than the chart does. */
      readonly isSurveyed: boolean;
    };

/** One thing that is charted at a spot. Texts alone: what people wrote into open data is never read as markup. */
export interface SpotFeature {
  /** The name of the chart's picture of it. */
  readonly icon: string | null;
  readonly name: string;
  readonly title: string;
  readonly isNoAnchoring: boolean;
  readonly isHazard: boolean;
  readonly rows: readonly string[];
  /** Further words of the chart. */
  readonly info: string;
  readonly source: string;
  /** All of it in one line. */
  readonly line: string;
  /** The line with what is forbidden there, for what warns against anchoring. */
  readonly alert: string | null;
  /** A dredged channel that nobody keeps deep. */
  readonly notMaintained: boolean;
  /** What it is by the chart standard's own names. */
  readonly object: ChartedObject | null;
}
