// Decodes one tile of a tiled product and tests every feature in it.

import { fromUtf8, joinedBytes } from "../../bytes.ts";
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
    const text = fromUtf8(mended(bytes));
    const json: unknown = JSON.parse(text);
    if (isRecord(json) && json.type === "FeatureCollection") return { features: json.features, bytes: text.length };
  } catch {
    // Told below, as any other tile that is none.
  }
  throw new FetchFailed("corrupt", "undecodable tile");
}

const REPLACEMENT = [0xef, 0xbf, 0xbd];

/**
 * The same UTF-8 with a replacement character for each malformed sequence. One wrong byte in a name must not swallow the
 * quote behind it, and with it the whole tile.
 */
function mended(bytes: Uint8Array): Uint8Array {
  const pieces: Uint8Array[] = [];
  let wholeFrom = 0;
  for (let at = 0; at < bytes.length; ) {
    const more = followersOf(bytes[at] as number, bytes[at + 1] ?? 0);
    let end = at + 1;
    while (end <= at + more && ((bytes[end] ?? 0) & 0xc0) === 0x80) end += 1;
    if (end !== at + 1 + more) {
      pieces.push(bytes.subarray(wholeFrom, at), Uint8Array.from(REPLACEMENT));
      wholeFrom = end;
    }
    at = end;
  }
  return pieces.length === 0 ? bytes : joinedBytes([...pieces, bytes.subarray(wholeFrom)]);
}

/** How many bytes follow the first of a character; -1 for one that begins none, or spells out a quote at length. */
function followersOf(lead: number, second: number): number {
  if (lead < 0x80) return 0;
  if (lead < 0xc2 || lead > 0xf4) return -1;
  if ((lead === 0xe0 && second < 0xa0) || (lead === 0xf0 && second < 0x90)) return -1;
  return lead < 0xe0 ? 1 : lead < 0xf0 ? 2 : 3;
}
