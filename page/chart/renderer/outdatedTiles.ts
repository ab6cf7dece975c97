// A source that gets other addresses while a tile still loads has the renderer lay out what came from the old address once
// more, and never ask the new one: names stood under signs that had come meanwhile, and marks of an older release stayed.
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
