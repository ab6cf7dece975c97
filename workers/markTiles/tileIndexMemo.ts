// Keeps the sliced features of the last source tiles: neighbouring tiles of the map are cut from the same.
import type { GeoJsonFeature } from "../../src/data/features/feature.ts";
import { whenMemoryShort } from "../../src/data/tiles/memoryShort.ts";
import { slowed } from "../run/slowed.ts";
import { indexFeatures, type TileIndex } from "./vectorTiles.ts";

const KEPT = 16;

export class IndexMemo {
  private readonly kept = new Map<string, TileIndex>();

  constructor() {
    whenMemoryShort(() => this.kept.clear());
  }

  /** `keep` is false where something is missing: it is read again the next time. */
  indexFor(key: string, make: () => readonly GeoJsonFeature[], keep: boolean, tolerance?: number): TileIndex {
    const known = this.kept.get(key);
    if (known) {
      this.kept.delete(key);
      this.kept.set(key, known);
      return known;
    }
    const index = slowed(() => indexFeatures(make(), tolerance));
    if (!keep) return index;
    this.kept.set(key, index);
    for (const oldest of this.kept.keys()) {
      if (this.kept.size <= KEPT) break;
      this.kept.delete(oldest);
    }
    return index;
  }
}
