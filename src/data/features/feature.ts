// Charted objects, as tiles of chart features hold them.
import { isFiniteNumber } from "../../numbers.ts";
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

/** Nothing on a chart is so deep, high or wide in metres, nor seen from so many miles. */
const MOST = 100_000;

/** Whether somebody can have measured it: data that say more are at fault, and count as not given. */
export const isMeasured = (value: unknown): value is number => isFiniteNumber(value) && Math.abs(value) < MOST;
