// What the chart's menu can offer at a place.

import type { LatLon } from "../../src/geo.ts";

/** Something on the chart, and what it is called. */
export interface NamedSpot extends LatLon {
  readonly name: string;
}

export interface ChartMenuEntry {
  readonly label: string;
  /** A drawing of 24 by 24. */
  readonly icon?: SVGElement;
  run(): void;
}
