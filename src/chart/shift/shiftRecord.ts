// How a new picture or data set follows from the last one, so that only what changed is handed on.

/** Blocks of a mosaic are so many texels a side, numbered row by row; the last of a row or column may be smaller. */
export const SHIFT_BLOCK = 64;

/** Texel (x, y) was texel (x + dx, y + dy) of the last mosaic, but for the listed blocks. */
export interface MosaicShift {
  readonly dx: number;
  readonly dy: number;
  /** Ascending. */
  readonly blocks: readonly number[];
}

export interface DataShift {
  /** The data set that it builds on, by its sequence number; null for the first. */
  readonly base: number | null;
  readonly seq: number;
  /** For each mosaic; null where it must be taken whole. */
  readonly mosaics: readonly (MosaicShift | null)[];
}

/** One freshly painted rectangle; its height follows from its bytes. */
export interface PictureStrip {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly rgba: Uint8ClampedArray<ArrayBuffer>;
  readonly land?: Uint8Array<ArrayBuffer>;
}

/** Pixel (x, y) was pixel (x + dx, y + dy) of the picture `base`, but for the strips. */
export interface PictureDelta {
  readonly base: number;
  readonly dx: number;
  readonly dy: number;
  /** Whether both pictures have a land mask. */
  readonly land: boolean;
  readonly strips: readonly PictureStrip[];
}
