// One tile of the relief, as the map asks for it.

/** 512 CSS pixels a side at its own zoom. */
export interface ReliefTileSpec {
  readonly zr: number;
  /** Within the world. */
  readonly tx: number;
  readonly ty: number;
  /** Device pixels to a CSS pixel where it is shown. */
  readonly dpr?: number;
  /** A coarse one that is shown larger than at its own zoom: it keeps all its pixels. */
  readonly whole?: boolean;
}
