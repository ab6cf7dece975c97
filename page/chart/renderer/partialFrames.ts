// What the renderer draws of a frame: only strips where the rest of its picture is there already, and no mask twice.
import type { Map as MapRenderer } from "maplibre-gl";
import type { Strip } from "../depth/depthLayer.ts";
import { classOf, type InnerPainter, type InnerTileId, insideOf, wrapOnce } from "./rendererInside.ts";

/** What is missing of a frame's picture. */
export interface MissingParts {
  readonly strips: readonly Strip[];
  /** Of the layers, those before this one. The others are drawn everywhere. */
  readonly position: number;
}

/** Whoever has the rest. */
export interface FrameKeeper {
  /** Asked once a frame, when what is made ready before it has run. Null: all is to be drawn. */
  missing(painter: InnerPainter): MissingParts | null;
  /** The frame is drawn. */
  end(): void;
}

interface Frame {
  readonly keeper: FrameKeeper | undefined;
  missing?: MissingParts | null;
  /** The part of the screen to which drawing is limited just now. */
  strip: Strip | null;
  /** The tiles that masks were last made for. Sources with the same tiles share them. */
  masked?: readonly InnerTileId[];
}

const keepers = new WeakMap<MapRenderer, FrameKeeper>();
/** While they are drawn. */
const frames = new WeakMap<InnerPainter, Frame>();

export const drawnStrip = (map: MapRenderer): Strip | null => frames.get(insideOf(map).painter)?.strip ?? null;

/** Answers false where the renderer is not as it is known. */
export function drawMissingParts(map: MapRenderer, keeper: FrameKeeper): boolean {
  keepers.set(map, keeper);
  return planFrames(map);
}

/** Maps share their painter's class: its steps are wrapped once for the whole page. */
export function planFrames(map: MapRenderer): boolean {
  const shared = classOf(insideOf(map).painter, "render", "renderLayer", "_renderTileClippingMasks");
  if (shared && wrapOnce(shared, "frames")) wrap(shared);
  return shared !== null;
}

function wrap(shared: InnerPainter): void {
  const { render, renderLayer, _renderTileClippingMasks: renderMasks } = shared;
  shared.render = function (style, options) {
    const keeper = keepers.get(style.map);
    frames.set(this, { keeper, strip: null });
    try {
      render.call(this, style, options);
    } finally {
      frames.delete(this);
      keeper?.end();
    }
  };
  shared.renderLayer = function (painter, tiles, layer, places, ...rest) {
    const frame = frames.get(this);
    const missing = frame && missingNow(this, frame);
    if (!missing) {
      renderLayer.call(this, painter, tiles, layer, places, ...rest);
      return;
    }
    const { gl } = this.context;
    for (const strip of missing.strips) {
      frame.strip = strip;
      gl.enable(gl.SCISSOR_TEST);
      gl.scissor(...strip);
      renderLayer.call(this, painter, tiles, layer, places, ...rest);
    }
    frame.strip = null;
    gl.disable(gl.SCISSOR_TEST);
  };
  shared._renderTileClippingMasks = function (layer, tiles, ...rest) {
    const frame = frames.get(this);
    if (frame && missingNow(this, frame)?.strips.length === 0) return;
    const { currentStencilSource: before } = this;
    // None holds while there is no source.
    if (before !== undefined && tiles && layer.isTileClipped() && areSame(frame?.masked, tiles)) {
      this.currentStencilSource = layer.source;
      return;
    }
    renderMasks.call(this, layer, tiles, ...rest);
    if (frame && tiles && this.currentStencilSource !== before) frame.masked = tiles;
  };
}

/** Of the painter's current layer. */
function missingNow(painter: InnerPainter, frame: Frame): MissingParts | null {
  if (painter.renderPass === "offscreen") return null;
  if (frame.missing === undefined) frame.missing = frame.keeper?.missing(painter) ?? null;
  return frame.missing && painter.currentLayer < frame.missing.position ? frame.missing : null;
}

const areSame = (a: readonly InnerTileId[] | undefined, b: readonly InnerTileId[]): boolean =>
  a?.length === b.length && a.every(({ key }, i) => key === b[i]?.key);
