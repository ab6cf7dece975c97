// Overlays that do not show cost a zooming chart nothing: with each step the renderer works out the look of every layer
// anew, hidden ones too.
import type { Map as MapRenderer } from "maplibre-gl";
import { type InnerLayer, insideOf } from "./rendererInside.ts";

const quieted = new WeakSet<InnerLayer>();

/** `layersFrom`: the ids of the layers that are drawn from a source. */
export function quietHiddenLayers(map: MapRenderer, layersFrom: (sourceId: string) => readonly string[]): void {
  const { style } = insideOf(map);
  for (const layer of Object.values(style?._layers ?? {})) {
    const { source, recalculate } = layer;
    if (source === undefined || !recalculate || quieted.has(layer)) continue;
    if (!layersFrom(source).includes(layer.id)) continue;
    quieted.add(layer);
    let isWorkedOut = false;
    const isShown = (id: string) => style?._layers[id]?.visibility !== "none";
    layer.recalculate = function (...values) {
      // Who shows it again has it worked out before it is drawn.
      const isQuiet =
        isWorkedOut && !this.hasTransition?.() && !layersFrom(source).some(isShown) && map.isSourceLoaded(source);
      if (isQuiet) return;
      isWorkedOut = true;
      recalculate.apply(this, values);
    };
  }
}
