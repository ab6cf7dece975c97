// The chart's camera, as far as the anchoring places it.
import type { LatLon } from "../../../src/geo.ts";
import type { Insets } from "../insets.ts";

export interface AnchoringCamera {
  readonly zoom: number;
  readonly centre: LatLon;
  /** CSS pixels of the window. */
  project(at: LatLon): { readonly x: number; readonly y: number };
  fit(
    points: readonly LatLon[],
    padding: Insets,
    options: { readonly maxZoom: number; readonly ms: number; readonly leastZoom?: number },
  ): boolean;
  easeTo(to: { readonly centre?: LatLon; readonly zoom?: number }, ms: number): void;
  panBy(x: number, y: number): void;
  metresPerPx(lat: number): number;
}
