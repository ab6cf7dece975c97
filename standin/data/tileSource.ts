// One kind of tiles of a release, before they are packed into blocks.
import { createHash } from "node:crypto";
import type { Cadence } from "../../src/data/blocks/releaseManifest.ts";
import type { TilePlace } from "../../src/data/blocks/tileKey.ts";

export interface TileSource {
  /** The path of its tiles under the data root. */
  readonly key: string;
  readonly cadence: Cadence;
  readonly codec: "terrain" | "u32" | "bytes";
  readonly type: string;
  readonly tiles: readonly PlacedTile[];
}

export interface PlacedTile {
  readonly place: TilePlace;
  readonly bytes: Uint8Array;
}

/** Every hash of a release has 16 digits, shorter ones are its beginning. */
export function hashOf(...parts: readonly (Uint8Array | string)[]): string {
  const hash = createHash("sha256");
  for (const part of parts) hash.update(part);
  return hash.digest("hex").slice(0, 16);
}

/** What tells the archive of one release from that of another: the same tiles, the same name. */
export function archiveName({ key, tiles }: TileSource): string {
  const name = key.slice(key.indexOf("/v1/") + "/v1/".length);
  return `${name}-${hashOf(...tiles.map(({ bytes }) => bytes)).slice(0, 12)}.pmtiles`;
}
