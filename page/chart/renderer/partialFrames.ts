// Frames of which only strips are drawn: the rest of their picture is there already.
import type { Map as MapRenderer } from "maplibre-gl";
import type { Strip } from "../depth/depthLayer.ts";
import type { InnerPainter } from "./rendererInside.ts";
import { type ScreenView, tilesNear } from "./screenView.ts";
import { wrapPainter } from "./wrapPainter.ts";

/** Whoever has the rest. */
export interface FrameKeeper {
  begin(): void;
  end(): void;
  /** Where the painter's current layer is drawn: null for everywhere. */
  missingOf(painter: InnerPainter): MissingPart | null;
}

export interface MissingPart {
  readonly view: ScreenView;
  readonly strips: readonly Strip[];
}

interface KeptFrames {
  readonly keeper: FrameKeeper;
  strip: Strip | null;
}

const byMap = new WeakMap<MapRenderer, KeptFrames>();
/** By the map's inner painter, while it draws a frame. */
const drawn = new WeakMap<InnerPainter, KeptFrames>();

/** What is drawn tile by tile. A picture reaches beyond the tile that it is counted to. */
const IN_TILES: ReadonlySet<string> = new Set(["fill", "line", "symbol"]);

/** The part of the screen to which drawing is limited just now. */
export const drawnStrip = (map: MapRenderer): Strip | null => byMap.get(map)?.strip ?? null;

/** Answers false where the renderer is not as it is known. */
export const drawInParts = (map: MapRenderer): boolean =>
  wrapPainter(map, "partial frames", {
    render: (render) =>
      function (style, options) {
        const frames = byMap.get(style.map);
        frames?.keeper.begin();
        if (frames) drawn.set(this, frames);
        try {
          render.call(this, style, options);
        } finally {
          drawn.delete(this);
          if (frames) frames.strip = null;
          frames?.keeper.end();
        }
      },
    renderLayer: (renderLayer) =>
      function (painter, tiles, layer, places, ...rest) {
        const frames = drawn.get(this);
        const missing = missingOf(this);
        if (!frames || !missing) {
          renderLayer.call(this, painter, tiles, layer, places, ...rest);
          return;
        }
        const { gl } = this.context;
        for (const strip of missing.strips) {
          const near = IN_TILES.has(layer.type) && places ? tilesNear(missing.view, places, strip, layer) : places;
          if (near?.length === 0) continue;
          frames.strip = strip;
          gl.enable(gl.SCISSOR_TEST);
          gl.scissor(...strip);
          renderLayer.call(this, painter, tiles, layer, near, ...rest);
        }
        frames.strip = null;
        gl.disable(gl.SCISSOR_TEST);
      },
    _renderTileClippingMasks: (renderMasks) =>
      function (layer, ...rest) {
        if (missingOf(this)?.strips.length !== 0) renderMasks.call(this, layer, ...rest);
      },
  });

export function drawMissing(map: MapRenderer, keeper: FrameKeeper): boolean {
  if (!drawInParts(map)) return false;
  byMap.set(map, { keeper, strip: null });
  return true;
}

const missingOf = (painter: InnerPainter): MissingPart | null =>
  painter.renderPass === "offscreen" ? null : (drawn.get(painter)?.keeper.missingOf(painter) ?? null);
