// A charted mark as page and worker share it: what the data says, and what was worked out for drawing it.
import type { ChartFeature } from "../../data/features/feature.ts";

/** What drawing a mark needs. Made from the feature by `annotateMark`, never read from the data. */
export interface MarkAnnotations {
  /** The zoom from which its symbol shows, where that is not from the start. */
  readonly _sz?: number;
  /** The size in pixels at zoom 0 of what is drawn as large as it is. */
  readonly _wpx0?: number;
  readonly _icon?: string;
  /** The icon tells more than the class does. */
  readonly _obj?: 1;
  /** What is drawn beside a lit mark, or one with a fog signal. */
  readonly _flare?: string;
  /** Its label with lengths in metres, lines apart. */
  readonly _lbl?: string;
  /** The same in feet, where it differs. */
  readonly _lblf?: string;
  /** The image of its light's sectors. */
  readonly _sect?: string;
  /** Its light's range in pixels at zoom 0. */
  readonly _rpx0?: number;
  /** The bearing of a leading line. */
  readonly _brg?: string;
  /** From another source than an official electronic chart. */
  readonly _ne?: 1;
  /** An open mark whose official twin is drawn. */
  readonly _cp?: 1;
}

export type MarkProperties = ChartFeature["properties"] & MarkAnnotations;

export interface MarkFeature extends ChartFeature {
  readonly properties: MarkProperties;
}
