// A frame goes through the layers that show: most are overlays that are off, or belong to another zoom.
import type { Map as MapRenderer } from "maplibre-gl";
import { classOf, type InnerLayer, type InnerPainter, insideOf, wrapOnce } from "./rendererInside.ts";

/** What may be drawn in the first pass, of things that nothing shows through. */
const OPAQUE: ReadonlySet<string> = new Set(["background", "fill"]);

export function drawShownLayers(map: MapRenderer): boolean {
  const shared = classOf(insideOf(map).painter, "render", "renderLayer", "_renderTileClippingMasks");
  if (!shared) return false;
  if (wrapOnce(shared, "shown layers")) wrap(shared);
  return true;
}

function wrap(shared: InnerPainter): void {
  const { render, renderLayer, _renderTileClippingMasks: renderMasks } = shared;
  shared.render = function (style, options) {
    const { _order, _layers } = style;
    const { zoom } = this.transform;
    style._order = _order.filter((id) => !_layers[id]?.isHidden(zoom));
    try {
      render.call(this, style, options);
    } finally {
      style._order = _order;
    }
  };
  shared.renderLayer = function (painter, tiles, layer, ...rest) {
    if (isDrawn(this, layer)) renderLayer.call(this, painter, tiles, layer, ...rest);
  };
  // They would be drawn for each layer, in both passes.
  shared._renderTileClippingMasks = function (layer, ...rest) {
    if (isDrawn(this, layer)) renderMasks.call(this, layer, ...rest);
  };
}

const isDrawn = ({ renderPass }: InnerPainter, { type }: InnerLayer): boolean =>
  renderPass !== "opaque" || OPAQUE.has(type);
