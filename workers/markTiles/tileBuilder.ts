// What a builder of one layer's tiles is given, and what it answers.

import type { SelectionCounts } from "../../src/chart/markTiles/markTileMessage.ts";
import type { MarkTileRequest } from "../../src/chart/markTiles/markTileUrl.ts";
import type { VectorTileBytes } from "./vectorTiles.ts";

export interface BuiltTile {
  readonly bytes: VectorTileBytes;
  /** Of a layer that selects among labels. */
  readonly counts?: SelectionCounts;
  /** Some of what it is made from could not be read: the map asks for it again. */
  readonly incomplete?: boolean;
}

/** May throw: the tile fails with the error's message, and the map tries again later. */
export type TileBuilder = (request: MarkTileRequest, signal: AbortSignal) => Promise<BuiltTile>;
