// Layers beneath the depth chart draw only where it leaves gaps, and not at all where it covers the whole view.
import type { Map as MapRenderer } from "maplibre-gl";
import type { Strip } from "../depth/depthLayer.ts";
import type { InnerPainter, InnerStyle } from "./rendererInside.ts";
import { wrapPainter } from "./wrapPainter.ts";

/** What a custom layer may offer about the layers beneath it. */
interface CoveringLayer {
  uncoveredStrips(gl: WebGL2RenderingContext): readonly Strip[];
  /** The scissor rectangle that is in force already, when the chart's own pass draws a layer beneath. */
  outerScissor?(): Strip | null;
}

interface StripFrame {
  readonly position: number;
  readonly cover: CoveringLayer;
  strips?: readonly Strip[];
}

const frames = new WeakMap<InnerPainter, StripFrame>();

export const drawUnderStrips = (map: MapRenderer): boolean =>
  wrapPainter(map, "strips", {
    render: (render) =>
      function (style, options) {
        const frame = coverOf(style, this.transform.zoom);
        if (frame) frames.set(this, frame);
        try {
          render.call(this, style, options);
        } finally {
          frames.delete(this);
        }
      },
    renderLayer: (renderLayer) =>
      function (painter, tiles, layer, ...rest) {
        const frame = frameBeneath(this);
        const draw = () => renderLayer.call(this, painter, tiles, layer, ...rest);
        if (frame) drawInStrips(this.context.gl, stripsOf(this, frame), frame.cover.outerScissor?.() ?? null, draw);
        else draw();
      },
    _renderTileClippingMasks: (renderMasks) =>
      function (layer, ...rest) {
        const frame = frameBeneath(this);
        if (frame && stripsOf(this, frame).length === 0) return;
        renderMasks.call(this, layer, ...rest);
      },
  });

function coverOf(style: InnerStyle, zoom: number): StripFrame | null {
  for (const [position, id] of style._order.entries()) {
    const layer = style._layers[id];
    if (layer?.implementation && covers(layer.implementation) && !layer.isHidden(zoom)) {
      return { position, cover: layer.implementation };
    }
  }
  return null;
}

const covers = (layer: object): layer is CoveringLayer =>
  "uncoveredStrips" in layer && typeof layer.uncoveredStrips === "function";

/** The frame, while a layer beneath the covering one is drawn. */
function frameBeneath(painter: InnerPainter): StripFrame | null {
  const frame = frames.get(painter);
  const isDrawn = painter.renderPass === "opaque" || painter.renderPass === "translucent";
  return frame && isDrawn && painter.currentLayer < frame.position ? frame : null;
}

/** Asked once a frame. */
function stripsOf({ context }: InnerPainter, frame: StripFrame): readonly Strip[] {
  frame.strips ??= frame.cover.uncoveredStrips(context.gl);
  return frame.strips;
}

function drawInStrips(
  gl: WebGL2RenderingContext,
  strips: readonly Strip[],
  outer: Strip | null,
  draw: () => void,
): void {
  if (strips.length === 0) return;
  gl.enable(gl.SCISSOR_TEST);
  for (const strip of strips) {
    const [x, y, width, height] = outer ? commonPart(strip, outer) : strip;
    if (width <= 0 || height <= 0) continue;
    gl.scissor(x, y, width, height);
    draw();
  }
  if (outer) gl.scissor(...outer);
  else gl.disable(gl.SCISSOR_TEST);
}

export function commonPart([ax, ay, aw, ah]: Strip, [bx, by, bw, bh]: Strip): Strip {
  const x = Math.max(ax, bx);
  const y = Math.max(ay, by);
  return [x, y, Math.min(ax + aw, bx + bw) - x, Math.min(ay + ah, by + bh) - y];
}
