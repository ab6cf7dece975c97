// The request to place the compass rose and the title on the chart, and its answer.

import type { Properties } from "../../data/features/feature.ts";
import type { Geometry } from "../../data/geojson.ts";

/** In pixels of the map. */
export interface ScreenBox {
  readonly x0: number;
  readonly y0: number;
  readonly x1: number;
  readonly y1: number;
}

export interface DecorationRoom {
  readonly area: ScreenBox;
  /** Panels over the map. */
  readonly blocks: readonly ScreenBox[];
  readonly info: ScreenBox | null;
  /** How far from an edge of the area a decoration may stand; anywhere unless given. */
  readonly band?: number;
}

/** The full size, and the smaller one where that does not fit. */
export type DecorationSizes = readonly [full: DecorationSize, small: DecorationSize];
export interface DecorationSize {
  readonly w: number;
  readonly h: number;
}

export interface DecorationPlace {
  readonly box: ScreenBox;
  readonly step: 0 | 1;
}

export interface DecorationAnswer {
  readonly rose: DecorationPlace | null;
  readonly cart: DecorationPlace | null;
  /** Both together, or the one that is shown. */
  readonly at: DecorationPlace | null;
}

/** Depths over the room, row by row. */
export interface DecorationDepths {
  readonly columns: number;
  readonly rows: number;
  readonly stepPx: number;
  /** Codes of the depth field. */
  readonly codes: Int32Array;
}

export interface DrawnThing {
  readonly layer: string;
  readonly geometry: Geometry;
  readonly properties: Properties;
}

export interface DecorationRequest {
  readonly room: DecorationRoom;
  readonly roseSizes: DecorationSizes;
  readonly cartSizes: DecorationSizes;
  readonly current: DecorationAnswer | null;
  readonly parts: { readonly rose: boolean; readonly cart: boolean };
  /** Half the rose. */
  readonly radius: number;
  readonly depths: DecorationDepths;
  /** From world pixels to those of the map. */
  readonly matrix: readonly number[];
  readonly worldSize: number;
  readonly shallowM: number;
  readonly features: readonly DrawnThing[];
  /** Layers of the features that take more room than their point, and those of marks. */
  readonly wide: readonly string[];
  readonly marks: readonly string[];
  /** What must stay in sight. */
  readonly boat: readonly ScreenBox[];
  readonly cog: readonly (readonly [x0: number, y0: number, x1: number, y1: number])[];
  readonly pins: readonly ScreenBox[];
  readonly ais: readonly ScreenBox[];
  readonly names: readonly ScreenBox[];
  /** So close that there may be no land in view. */
  readonly landless: boolean;
}
