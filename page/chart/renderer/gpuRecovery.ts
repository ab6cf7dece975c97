// The chart comes back by itself when the graphics processor took its memory away.
import type { Map as MapRenderer } from "maplibre-gl";
import { type InnerLayer, type InnerStyle, insideOf } from "./rendererInside.ts";

/** Mostly it comes back within a second. */
const GONE_MS = 10_000;

/**
 * The renderer's own way throws the style away and cannot bring custom layers back: the own ship would be gone. Here
 * the style stays, and only what lay in the lost memory is made anew. `gone` hears that the context has not come back for
 * long, and then that it has.
 */
export function recoverGpuContext(map: MapRenderer, gone: (isGone: boolean) => void): void {
  const inside = insideOf(map);
  const canvas = map.getCanvas();
  const { _render: render } = inside;
  canvas.removeEventListener("webglcontextlost", inside._contextLost);
  canvas.removeEventListener("webglcontextrestored", inside._contextRestored);
  let maxCanvasSize: [number, number] | null = null;
  let goneTimer: ReturnType<typeof setTimeout> | undefined;

  const lost = (event: Event) => {
    event.preventDefault();
    // A lost context has no size, and the renderer would take that for its limit.
    maxCanvasSize ??= inside._maxCanvasSize;
    inside._render = () => map;
    clearTimeout(goneTimer);
    goneTimer = setTimeout(() => gone(true), GONE_MS);
  };
  const restored = () => {
    clearTimeout(goneTimer);
    gone(false);
    if (maxCanvasSize) inside._maxCanvasSize = maxCanvasSize;
    maxCanvasSize = null;
    inside._setupPainter();
    if (inside.style) forgetTextures(inside.style);
    inside._render = render;
    for (const layer of customLayers(inside.style)) layer.onAdd?.(map);
    map.resize();
    inside._update(true);
  };
  canvas.addEventListener("webglcontextlost", lost);
  canvas.addEventListener("webglcontextrestored", restored);
  map.on("remove", () => {
    clearTimeout(goneTimer);
    canvas.removeEventListener("webglcontextlost", lost);
    canvas.removeEventListener("webglcontextrestored", restored);
  });
}

function forgetTextures({ imageManager, lineAtlas, projection, sky, tileManagers }: InnerStyle): void {
  imageManager.atlasTexture = null;
  lineAtlas.texture = null;
  if (projection?._cachedMesh) projection._cachedMesh = null;
  if (sky) sky.mesh = null;
  for (const tiles of Object.values(tileManagers)) {
    const source = tiles._source;
    if (source.texture) Object.assign(source, { texture: null, boundsBuffer: null });
    tiles.clearTiles();
  }
}

const customLayers = (style: InnerStyle | undefined): InnerLayer[] =>
  Object.values(style?._layers ?? {}).filter(({ type }) => type === "custom");
