// A layer that begins or ends to show costs little: the renderer would write out all of them to tell its workers of one.
import type { Map as MapRenderer } from "maplibre-gl";
import { classOf, insideOf, wrapOnce } from "./rendererInside.ts";

export function tellChangedLayers(map: MapRenderer): boolean {
  const shared = classOf(insideOf(map).style, "_updateWorkerLayers");
  if (!shared) return false;
  if (!wrapOnce(shared, "changed layers")) return true;
  const { _updateWorkerLayers: tell } = shared;
  shared._updateWorkerLayers = function (updated, removed) {
    const written = this._serializedLayers;
    if (!written && updated.length > 0) {
      const changed = updated.flatMap((id) => this._layers[id] ?? []).filter(({ type }) => type !== "custom");
      this._serializedLayers = Object.fromEntries(changed.map((layer) => [layer.id, layer.serialize()]));
    }
    tell.call(this, updated, removed);
    this._serializedLayers = written;
  };
  return true;
}
