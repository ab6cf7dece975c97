// What the chart draws while an anchor or its circle is placed by hand.
import type { LatLon } from "../../../src/geo.ts";

export interface ChartCircle {
  readonly centre: LatLon;
  readonly radius: number;
}

/** A candidate for the anchor or its circle, as the chart shows it while it is moved. */
export interface MovePicture {
  readonly candidate: LatLon | null;
  readonly radiusM: number;
  /** Where it was. */
  readonly origin: LatLon | null;
  readonly boat: LatLon | null;
  readonly beyondRode: boolean;
  /** Where the boat was at a picked time. */
  readonly at?: LatLon | null;
}

/** The anchor overlay of the chart map, as far as the flow draws with it. */
export interface AnchoringOverlay {
  setAnchorMoving(on: boolean, mode?: "anchor" | "circle"): void;
  setAnchorMoveViz(picture: MovePicture | null): void;
  setMoveTrack(track: readonly (readonly [lon: number, lat: number])[] | null): void;
  setRadiusHandle(at: LatLon | null, words?: string, onLeft?: boolean): void;
  hideRadiusHandle(): void;
  setMarkViz(
    marks: {
      readonly marks: readonly (readonly [lon: number, lat: number])[];
      readonly circle: (LatLon & { readonly radiusM: number }) | null;
    } | null,
  ): void;
}
