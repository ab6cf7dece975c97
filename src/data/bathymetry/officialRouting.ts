// Routes of the official chart rows over a tile.
import type { BathyRow } from "./registryRow.ts";
import type { TileRoute } from "./tileRouting.ts";

export interface EncRoute {
  readonly row: BathyRow;
  readonly sourceIndex: number;
  readonly surveyIndex: number;
  readonly label: string;
  readonly depth: TileRoute;
  readonly uncertainty: TileRoute;
  readonly coverage: TileRoute;
  readonly contour?: TileRoute;
}
