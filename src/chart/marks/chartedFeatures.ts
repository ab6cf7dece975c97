// What is charted in a box, as the page asks its worker for it.
import type { ReasonCounts } from "../../data/failureWords.ts";
import type { ChartFeature } from "../../data/features/feature.ts";
import type { MarkFeature } from "./markFeature.ts";

export interface ChartedFeatures {
  readonly official: readonly MarkFeature[];
  readonly osm: readonly MarkFeature[];
  /** What the bottom is charted as. */
  readonly seabed: readonly ChartFeature[];
  /** Nothing is missing. */
  readonly covered: boolean;
  /** Words for what is missing. */
  readonly failures: readonly string[];
  readonly failureReasons: ReasonCounts;
  /** What to credit each source with. */
  readonly srcNames: ReadonlyMap<string, string>;
}
