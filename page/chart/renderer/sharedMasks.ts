// Sources that are drawn from the same tiles share the masks by which these are cut out. The renderer makes them anew for
// each, and areas and lines of two sources lie in turns on each other.
import type { Map as MapRenderer } from "maplibre-gl";
import { classOf, type InnerPainter, insideOf, type PlacedTile, wrapOnce } from "./rendererInside.ts";

export function shareTileMasks(map: MapRenderer): boolean {
  const shared = classOf(insideOf(map).painter, "_renderTileClippingMasks");
  if (!shared) return false;
  if (!wrapOnce(shared, "masks")) return true;
  const { _renderTileClippingMasks: renderMasks } = shared;
  /** The tiles that the masks were last made for. */
  const masked = new WeakMap<InnerPainter, readonly PlacedTile[]>();
  shared._renderTileClippingMasks = function (layer, tiles, ...rest) {
    const { currentStencilSource: before } = this;
    // None holds while there is no source.
    if (before !== undefined && tiles && layer.isTileClipped() && areSame(masked.get(this), tiles)) {
      this.currentStencilSource = layer.source;
      return;
    }
    renderMasks.call(this, layer, tiles, ...rest);
    if (tiles && this.currentStencilSource !== before) masked.set(this, tiles);
  };
  return true;
}

const areSame = (a: readonly PlacedTile[] | undefined, b: readonly PlacedTile[]): boolean =>
  a?.length === b.length && a.every(({ key }, i) => key === b[i]?.key);
