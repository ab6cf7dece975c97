// One tile of the relief, as the map asks for it.

/** 512 CSS pixels a side at its own zoom. */
export interface ReliefTileSpec {
  readonly zr: number;
  /** Within the world. */
  readonly tx: number;
  readonly ty: number;
  /** Device pixels to a CSS pixel where it is shown. */
  readonly dpr?: number;
}
