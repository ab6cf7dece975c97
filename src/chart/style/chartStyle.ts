// What the page tells the painters of the chart: where it looks, and how the chart shall look.
import type { EncFrame } from "../frame/framePlan.ts";

export interface ChartCamera {
  readonly lon: number;
  readonly lat: number;
  /** Of the map, whose tiles are 512 pixels wide; a fraction while zooming. */
  readonly zoom: number;
  /** The zoom at which its picture is looked at, where that is another: lines are chosen and drawn for it. */
  readonly seenZoom?: number;
  /** Degrees. */
  readonly bearing: number;
  /** The canvas in device pixels. */
  readonly width: number;
  readonly height: number;
  readonly cssWidth: number;
  readonly cssHeight: number;
  /** Device pixels to a CSS pixel. */
  readonly dpr: number;
}

/** How far aerial imagery lies under the chart: nowhere, on land, everywhere. */
export type ChartCover = "chart" | "land" | "all";

export interface ContourSettings {
  readonly intervalM: number;
  /** No limit where it is absent or 0. */
  readonly maxM?: number;
}

/** The tide that the water level was taken from. */
interface StyleTide {
  readonly state: string;
  readonly at?: number;
}

export interface ChartStyle {
  readonly night: boolean;
  readonly cover: ChartCover;
  /** Added to every depth. */
  readonly shiftM: number;
  readonly shallowM: number;
  readonly draftM: number;
  readonly contours?: ContourSettings;
  /** The contours of the engraved look. */
  readonly lines?: ContourSettings;
  readonly feet?: boolean;
  readonly tide?: StyleTide;
  readonly datum?: EncFrame;
  /** The look of an engraved paper chart. */
  readonly engraved?: boolean;
  /** Shading of the land, 0 to 100, in the engraved look by day. */
  readonly landShade?: number;
  /** Unsurveyed water near the shore has another colour than the open sea. */
  readonly freeShelf?: boolean;
}
