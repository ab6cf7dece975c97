// A label that wants to stand in a tile, before it is known whether there is room.
import type { GeoJsonFeature } from "../../data/features/feature.ts";
import type { Position } from "../../data/geojson.ts";
import type { PixelBox } from "../shapes/worldPixels.ts";

/** Where a label may stand: an island's name on land, a bay's on water. */
export interface GroundRule {
  readonly stands: (box: PixelBox) => boolean;
  /** Where no place satisfies it: search wider, place it anyway and rank it behind, or leave it out. */
  readonly otherwise: "keep" | "behind" | "none";
  /** Tried before that: whole on land or whole on water, whichever it is. */
  readonly offCoast?: (box: PixelBox) => boolean;
}

export interface LabelCandidate {
  /** What the tile carries if the label is kept. */
  readonly feature: GeoJsonFeature;
  /** What it names. */
  readonly point: Position;
  /** In pixels, with the air around it. */
  readonly width: number;
  readonly height: number;
  /** Compared item by item; the smaller goes first. */
  readonly priority: readonly (number | string)[];
  readonly ground?: GroundRule;
}
