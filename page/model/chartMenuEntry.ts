// What the chart's menu can offer at a place.

export interface ChartMenuEntry {
  readonly label: string;
  /** A drawing of 24 by 24. */
  readonly icon?: SVGElement;
  run(): void;
}
