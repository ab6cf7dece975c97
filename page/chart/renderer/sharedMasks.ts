// Sources that are drawn from the same tiles share the masks by which these are cut out. The renderer makes them anew for
// each, and areas and lines of two sources lie in turns on each other.
import type { Map as MapRenderer } from "maplibre-gl";
import type { InnerPainter, PlacedTile } from "./rendererInside.ts";
import { wrapPainter } from "./wrapPainter.ts";

/** The tiles that the masks were last made for. */
const masked = new WeakMap<InnerPainter, readonly PlacedTile[]>();

export const shareTileMasks = (map: MapRenderer): boolean =>
  wrapPainter(map, "masks", {
    _renderTileClippingMasks: (renderMasks) =>
      function (layer, tiles, ...rest) {
        const { currentStencilSource: before } = this;
        // None holds while there is no source.
        if (before !== undefined && tiles && layer.isTileClipped() && areSame(masked.get(this), tiles)) {
          this.currentStencilSource = layer.source;
          return;
        }
        renderMasks.call(this, layer, tiles, ...rest);
        if (tiles && this.currentStencilSource !== before) masked.set(this, tiles);
      },
  });

const areSame = (a: readonly PlacedTile[] | undefined, b: readonly PlacedTile[]): boolean =>
  a?.length === b.length && a.every(({ key }, i) => key === b[i]?.key);
