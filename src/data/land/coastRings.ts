// The outlines of the land in one coast tile.
import { vectorTilePolygons } from "../vectorTile.ts";

export interface CoastPlace {
  readonly level: number;
  /** Of the world, from 0. */
  readonly x: number;
  readonly y: number;
}

/** x and y of each corner in turn, as parts of the world. It is not closed. */
export type WorldRing = Float64Array;

export function worldRings(bytes: Uint8Array, { level, x, y }: CoastPlace): WorldRing[] {
  const { extent, rings } = vectorTilePolygons(bytes);
  const side = 2 ** level;
  return rings.map((corners) =>
    Float64Array.from(corners, (corner, i) => ((i % 2 === 0 ? x : y) + corner / extent) / side),
  );
}
