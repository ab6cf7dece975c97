// Where each layer of a depth tile comes from: a survey row or the base layer, the tile itself or an ancestor.
import type { BathyRow } from "./registryRow.ts";

export type BathyLayer = "depth" | "uncertainty" | "coverage" | "contour";

/** The tile that holds the data. */
export interface SourceTile {
  readonly z: number;
  readonly x: number;
  readonly y: number;
  /** The zoom at which the data is native. */
  readonly nativeZ: number;
  /** None for the base layer. */
  readonly row: BathyRow | null;
}

export interface TileRoute {
  readonly src: SourceTile;
  readonly url: string;
  /** Metres a code. */
  readonly interval: number;
  /** An absent tile is a hole, not a failure. */
  readonly absentOk: boolean;
  /** What to read when the tile is absent. */
  readonly fallback: TileRoute | null;
}
