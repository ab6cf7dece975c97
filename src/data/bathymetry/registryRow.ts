// One row of the bathymetry registry: an area with finer depths than the base layer.
import type { Bbox } from "../../geo.ts";
import type { AreaGeometry } from "../geojson.ts";

/** Tile addresses under the bathymetry root, with {z}, {x} and {y} for the place. */
export interface LayerTemplates {
  readonly depth: string;
  readonly uncertainty: string;
  readonly coverage?: string;
  readonly contour?: string;
}

/** What an official chart row adds. */
export interface OfficialRow {
  readonly soundingDatum: string;
  readonly label: string;
  /** Under which the depth window names the chart's own depths, and the survey under them. */
  readonly sourceIndex: number;
  readonly surveyIndex: number;
}

export interface BathyRow {
  readonly id: string;
  readonly sourceType: "sdb" | "enc";
  readonly bounds: Bbox;
  readonly maxzoom: number;
  /** Metres a code; the registry's without one. */
  readonly interval?: number;
  readonly layers?: LayerTemplates;
  /** It has a tile wherever its bounds and zooms call for one. */
  readonly complete: boolean;
  readonly name?: string;
  readonly builtAt?: string;
  readonly enc?: OfficialRow;
  readonly footprintUrl?: string;
  /** Put in by a reader that holds the footprint's document. */
  readonly footprint?: AreaGeometry;
}
