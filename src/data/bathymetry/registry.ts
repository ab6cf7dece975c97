// The bathymetry registry: where every depth tile comes from.
import type { Bbox } from "../../geo.ts";
import type { BathyRow, LayerTemplates } from "./registryRow.ts";

export interface RefusedRow {
  readonly id: string;
  readonly bounds: Bbox;
}

export interface BathyRegistry {
  /** Metres of elevation a code, for rows without their own. */
  readonly interval: number;
  readonly baseInterval: number;
  readonly layers: LayerTemplates;
  readonly baseLayers: LayerTemplates;
  readonly baseVersion?: string;
  readonly minzoom: number;
  readonly maxzoom: number;
  /** The deepest zoom of the base layer. */
  readonly baseMaxzoom: number;
  readonly regions: readonly BathyRow[];
  /** Rows that this build cannot read: their areas show as unreadable, never as the base layer. */
  readonly refused?: readonly RefusedRow[];
  readonly datum: string;
  readonly attribution: string;
  /** The base layer does not cover the whole world. */
  readonly basePartial?: true;
  /** Put in by the public viewer for tiles of its own. */
  readonly public?: { readonly root: string; readonly nativeMaxzoom: number; readonly stepM: number };
}
