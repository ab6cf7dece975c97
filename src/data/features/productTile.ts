// Decodes one tile of a tiled product and tests every feature in it.

import { fromUtf8 } from "../../bytes.ts";
import { isRecord } from "../../json.ts";
import { FetchFailed } from "../blocks/fetchFailed.ts";
import { decodeFeatures } from "./featuresTile.ts";

/** About how much longer the same tile would be as text. */
export const BINARY_TEXT_RATIO = 4;

export interface TileFeatures<Item> {
  readonly features: readonly Item[];
  /** What holding them counts for. */
  readonly bytes: number;
}

/** Gives all features of a tile or throws `FetchFailed`: no tile is taken in part. */
export function decodeTile<Item>(
  bytes: Uint8Array,
  valid: (feature: unknown) => feature is Item,
  format: string,
): TileFeatures<Item> {
  const tile = readTile(bytes, format);
  if (!Array.isArray(tile.features) || !tile.features.every(valid)) throw new FetchFailed("corrupt", "malformed tile");
  return { features: tile.features, bytes: tile.bytes };
}

function readTile(bytes: Uint8Array, format: string): { readonly features: unknown; readonly bytes: number } {
  try {
    if (format === "bin") return { features: decodeFeatures(bytes), bytes: bytes.length * BINARY_TEXT_RATIO };
    const text = fromUtf8(bytes);
    const json: unknown = JSON.parse(text);
    if (isRecord(json) && json.type === "FeatureCollection") return { features: json.features, bytes: text.length };
  } catch {
    // Told below, as any other tile that is none.
  }
  throw new FetchFailed("corrupt", "undecodable tile");
}
