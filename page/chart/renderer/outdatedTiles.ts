// A tile whose source gets other addresses while it loads is asked for from the new ones afterwards: by itself the renderer
// lays out what came from the old ones once more.
import { VectorTileSource } from "maplibre-gl";
import { wrapOnce } from "./rendererInside.ts";

type AskedTile = Parameters<VectorTileSource["loadTile"]>[0];

export function reloadOutdatedTiles(): boolean {
  const shared = VectorTileSource.prototype;
  const { loadTile } = shared;
  if (typeof loadTile !== "function") return false;
  if (!wrapOnce(shared, "outdated")) return true;
  /** The addresses that each tile was last asked from. */
  const asked = new WeakMap<AskedTile, readonly string[]>();
  shared.loadTile = function (this: VectorTileSource, tile) {
    // While it loads the renderer only notes that it is wanted again, and comes back here afterwards.
    if (tile.state !== "loading" || !asked.has(tile)) {
      const before = asked.get(tile);
      if (before && before !== this.tiles) tile.state = "expired";
      asked.set(tile, this.tiles);
    }
    return loadTile.call(this, tile);
  };
  return true;
}
