// A frame goes through the layers that show: most are overlays that are off, or belong to another zoom.
import type { Map as MapRenderer } from "maplibre-gl";
import type { InnerLayer, InnerPainter } from "./rendererInside.ts";
import { wrapPainter } from "./wrapPainter.ts";

/** What may be drawn in the first pass, of things that nothing shows through. */
const OPAQUE: ReadonlySet<string> = new Set(["background", "fill"]);

export const drawShownLayers = (map: MapRenderer): boolean =>
  wrapPainter(map, "shown layers", {
    render: (render) =>
      function (style, options) {
        const { _order, _layers } = style;
        const { zoom } = this.transform;
        style._order = _order.filter((id) => !_layers[id]?.isHidden(zoom));
        try {
          render.call(this, style, options);
        } finally {
          style._order = _order;
        }
      },
    renderLayer: (renderLayer) =>
      function (painter, tiles, layer, ...rest) {
        if (isDrawn(this, layer)) renderLayer.call(this, painter, tiles, layer, ...rest);
      },
    // They would be drawn for each layer, in both passes.
    _renderTileClippingMasks: (renderMasks) =>
      function (layer, ...rest) {
        if (isDrawn(this, layer)) renderMasks.call(this, layer, ...rest);
      },
  });

const isDrawn = ({ renderPass }: InnerPainter, { type }: InnerLayer): boolean =>
  renderPass !== "opaque" || OPAQUE.has(type);
