// A tile whose source gets other addresses while it loads is asked for from the new ones afterwards: by itself the renderer
// lays out what came from the old ones once more. What is asked for twice in one turn leaves once.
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
  /** Those of this very turn: none has left for the worker, and each goes with what the style says by then. */
  const leaving = new Map<AskedTile, ReturnType<typeof loadTile>>();
  shared.loadTile = function (this: VectorTileSource, tile) {
    const first = leaving.get(tile);
    if (first && asked.get(tile) === this.tiles) return first;
    // While it loads the renderer only notes that it is wanted again, and comes back here afterwards.
    if (tile.state !== "loading" || !asked.has(tile)) {
      const before = asked.get(tile);
      if (before && before !== this.tiles) tile.state = "expired";
      asked.set(tile, this.tiles);
    }
    const answered = loadTile.call(this, tile);
    if (leaving.size === 0) queueMicrotask(() => leaving.clear());
    leaving.set(tile, answered);
    return answered;
  };
  return true;
}
