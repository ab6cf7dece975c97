// The name of one tile of a source. Blocks, their index and every reader meet under it.

/** A place in the tile grid: x grows east, y south. */
export type TilePlace = readonly [z: number, x: number, y: number];

export interface TileKey {
  /** The path of the source's tiles under the data root, without release suffix, place and extension. */
  readonly source: string;
  readonly z: number;
  readonly x: number;
  readonly y: number;
}
