// A position that an anchor may be measured from, and the sources that the user may choose between.
import type { LatLon } from "../../../src/geo.ts";
import type { AnchorSource } from "../../../src/watch/anchor/anchorSource.ts";

/** Wider than most circles: an anchor placed by it could lie anywhere, and its alarm would watch nothing. */
export const MEASURE_MAX_M = 50;

export interface AnchoringFix extends LatLon {
  /** When it was observed, wall ms. */
  readonly time: number;
  /** Metres; null when the source tells none. */
  readonly accuracy: number | null;
  readonly accuracyFrom?: "reported" | "hdop-estimate";
  readonly hdop?: number;
  /** How far aft of the bow it was measured; absent where that is the source's usual place. */
  readonly fromBowM?: number;
}

/** A position that may be measured from now, or why there is none, in words. */
export type FixAnswer =
  { readonly ok: true; readonly fix: AnchoringFix } | { readonly ok: false; readonly error: string };

export interface SourceOption {
  readonly source: AnchorSource;
  readonly label: string;
  readonly detail?: string;
  readonly group?: string;
  /** Why it can't be chosen now. */
  readonly off?: string;
}
