// The request to place the compass rose and the title on the chart, and its answer.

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

/** Depths over the room from its corner, row by row: one in the middle of each square. */
export interface DecorationDepths {
  readonly columns: number;
  readonly rows: number;
  readonly stepPx: number;
  /** Codes of the depth field. */
  readonly codes: Int32Array;
}

export interface DecorationRequest {
  readonly room: DecorationRoom;
  readonly roseSizes: DecorationSizes;
  readonly cartSizes: DecorationSizes;
  readonly current: DecorationAnswer | null;
  readonly parts: { readonly rose: boolean; readonly cart: boolean };
  readonly depths: DecorationDepths;
  readonly shallowM: number;
  /** What must stay in sight: the boat, this device, pins. */
  readonly avoid: readonly ScreenBox[];
  /** Marks and words that are drawn there. */
  readonly drawn: readonly ScreenBox[];
}
