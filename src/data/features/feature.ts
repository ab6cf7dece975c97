// Charted objects, as tiles of chart features hold them.
import type { Geometry } from "../geojson.ts";

export type Properties = { [name: string]: unknown };

export interface GeoJsonFeature {
  readonly type: "Feature";
  readonly id?: string | number;
  readonly properties: Properties;
  readonly geometry: Geometry;
}

export interface ChartFeature extends GeoJsonFeature {
  readonly id: string | number;
  /** Its class and its source. The rest may be anything. */
  readonly properties: Properties & { readonly cls: string; readonly src: string };
}
