// The renderer's worker never answers for a tile that is asked for again while it waits for the first one's icons. Both
// ends would hold such a request for ever: the boat moves each second, and the chart is shown for days.
import { GeoJSONSource } from "maplibre-gl";
import { wrapOnce } from "./rendererInside.ts";

type AskedTile = Parameters<GeoJSONSource["loadTile"]>[0];

export function forgetOvertakenTiles(): boolean {
  const shared = GeoJSONSource.prototype;
  const { loadTile } = shared;
  if (typeof loadTile !== "function") return false;
  if (!wrapOnce(shared, "overtaken")) return true;
  /** The requests for each tile that are not answered yet, in their order. */
  const open = new WeakMap<AskedTile, AbortController[]>();
  shared.loadTile = async function (this: GeoJSONSource, tile) {
    const asked = open.get(tile) ?? [];
    open.set(tile, asked);
    const answered = loadTile.call(this, tile);
    const { abortController: own } = tile;
    if (!own) return answered;
    asked.push(own);
    // What was asked before gets no answer any more, or one from older data.
    const close = () => {
      for (const control of asked.splice(0, asked.indexOf(own) + 1)) control.abort();
    };
    own.signal.addEventListener("abort", close, { once: true });
    try {
      await answered;
    } finally {
      close();
    }
  };
  return true;
}
