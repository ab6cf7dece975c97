// Keeps a copy of the drawn chart: while only boats and the like move above it, or it is panned, it is not drawn anew.
import { LngLat, type Map as MapRenderer } from "maplibre-gl";
import { latOfMercY, lonOfMercX, mercX, mercY } from "../../../src/geo.ts";
import type { Strip } from "../depth/depthLayer.ts";
import { CustomGlLayer } from "../gpu/customGlLayer.ts";
import { compileProgram, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";
import { copyPieces, type KeptMove, moveBetween, type Offset, type Spot, type Surface } from "./keptMove.ts";
import { isCameraMoving } from "./movingCamera.ts";
import { classOf, type InnerLayer, type InnerPainter, type InnerStyle, insideOf, wrapOnce } from "./rendererInside.ts";

const FRAGMENT = `#version 300 es
precision highp float;
precision highp int;
uniform highp sampler2D uCopy;
uniform ivec2 uOffset;
out vec4 oColour;
void main() {
  oColour = texelFetch(uCopy, (ivec2(gl_FragCoord.xy) + uOffset) % textureSize(uCopy, 0), 0);
}`;

/** What a layer of the page's own offers whose drawing is kept: all that it depends on but the camera. */
interface KeptLayer {
  pictureState(): readonly unknown[];
}

const isKept = (layer: object): layer is KeptLayer => "pictureState" in layer;

interface View extends Surface {
  /** Of a copy that only moved these are the same. */
  readonly shape: string;
  readonly at: Spot;
  /** Device pixels for a whole world, and for one of the page's. */
  readonly world: number;
  readonly ratio: number;
  /** Where the camera's centre shows, from the upper left corner. */
  readonly middle: Spot;
  /** Neither turned nor tilted. */
  readonly isUpright: boolean;
}

/** As the renderer names a tile that it draws. */
interface PlacedTile {
  readonly canonical: { readonly z: number; readonly x: number; readonly y: number };
  /** In which copy of the world. */
  readonly wrap: number;
}

/** What is drawn tile by tile. A picture reaches beyond the tile that it is counted to. */
const IN_TILES: ReadonlySet<string> = new Set(["fill", "line", "symbol"]);
/** So far a label stands out of its tile: half the widest, and how far one may be moved. */
const LABEL_REACH_PX = 320;

interface Copy extends Offset {
  readonly state: readonly unknown[];
  readonly shape: string;
  /** Where the camera was. */
  readonly at: Spot;
}

interface Frame {
  readonly painter: InnerPainter;
  readonly style: InnerStyle;
  /** Of the copy among the layers: those before it are in it. */
  readonly position: number;
  readonly view: View;
  readonly state: readonly unknown[] | null;
  /** Null: the layers are drawn. */
  readonly move: KeptMove | null;
}

interface Drawing {
  readonly program: WebGLProgram;
  readonly at: UniformLookup;
  readonly vao: WebGLVertexArrayObject | null;
  readonly texture: WebGLTexture | null;
}

const same = (a: readonly unknown[] | null | undefined, b: readonly unknown[] | null): boolean =>
  a != null && b !== null && a.length === b.length && a.every((item, i) => item === b[i]);

/** By the map's inner painter, while it draws a frame. */
const drawn = new WeakMap<InnerPainter, KeptChart>();
const kept = new WeakMap<MapRenderer, KeptChart>();

/** The part of the screen to which drawing is limited just now. */
export const keptClip = (map: MapRenderer): Strip | null => kept.get(map)?.clip ?? null;

export class KeptChart extends CustomGlLayer {
  readonly id = "kept-chart";
  /** So that nothing above is drawn before what lies beneath. */
  override readonly renderingMode = "3d";
  protected readonly glName = "kept chart";
  clip: Strip | null = null;
  /** How many frames were drawn whole, out of the copy, and out of the copy after a move. */
  readonly frames = { whole: 0, kept: 0, moved: 0 };
  isOn = true;

  private drawing: Drawing | null = null;
  private size: Surface = { width: 0, height: 0 };
  private copy: Copy | null = null;
  private frame: Frame | null = null;
  private isDecided = false;
  private shapeBefore = "";
  /** Where the camera truly is, while it stands on whole pixels for one frame. */
  private trueCentre: LngLat | null = null;

  /** Answers false where the renderer is not as it is known. */
  install(map: MapRenderer): boolean {
    const inside = insideOf(map);
    const shared = classOf(inside.painter, "render", "renderLayer", "_renderTileClippingMasks");
    const queue = inside._renderTaskQueue;
    if (!shared || !queue) return false;
    if (wrapOnce(shared, "kept chart")) wrapPainter(shared);
    kept.set(map, this);
    const { run } = queue;
    queue.run = (time) => {
      this.unsnap();
      run.call(queue, time);
      this.guarded(() => this.snap(map));
    };
    return true;
  }

  protected build(gl: WebGL2RenderingContext): void {
    this.drawing = null;
    this.forget();
    const program = compileProgram(gl, FRAGMENT, this.glName);
    this.drawing = { program, at: uniformLookup(gl, program), vao: gl.createVertexArray(), texture: null };
  }

  protected free(gl: WebGL2RenderingContext): void {
    gl.deleteProgram(this.drawing?.program ?? null);
    gl.deleteVertexArray(this.drawing?.vao ?? null);
    gl.deleteTexture(this.drawing?.texture ?? null);
    this.drawing = null;
    this.forget();
  }

  private forget(): void {
    this.copy = null;
    this.size = { width: 0, height: 0 };
  }

  /** A chart that is drawn anew each time is better than none. */
  private guarded(step: () => void): void {
    if (!this.isOn) return;
    try {
      step();
    } catch (error) {
      this.isOn = false;
      this.frame = null;
      this.unsnap();
      console.error("kept chart: switched off", error);
      // Of this frame the layers beneath may have been left out.
      this.map?.triggerRepaint();
    }
  }

  // A frame ------------------------------------------------------------------------------------------------------------

  begin(): void {
    this.frame = null;
    this.isDecided = false;
  }

  end(): void {
    this.frame = null;
    this.clip = null;
    this.unsnap();
  }

  /** Whether a layer is drawn, and where: null for everywhere. What is made ready before a frame has run by now. */
  stripsFor(painter: InnerPainter): readonly Strip[] | null {
    if (!this.isDecided) this.guarded(() => this.decide(painter));
    this.isDecided = true;
    const { frame } = this;
    return frame?.move && painter.currentLayer < frame.position ? frame.move.strips : null;
  }

  private decide(painter: InnerPainter): void {
    const { map, copy } = this;
    const style = map && insideOf(map).style;
    const position = style?._order.indexOf(this.id) ?? -1;
    if (!map || !style || position < 0) return;
    const view = this.viewOf(map);
    const state = stateOf(style, position, painter.transform.zoom);
    const fits = copy !== null && copy.shape === view.shape && same(copy.state, state);
    const isMoved = view.at.x !== copy?.at.x || view.at.y !== copy.at.y;
    // A turned chart does not move along the rows of its pixels.
    const move = fits && (view.isUpright || !isMoved) ? moveBetween(copy, copy.at, view.at, view) : null;
    this.frame = { painter, style, position, view, state, move };
  }

  /** The tiles that may draw into a strip of the screen. */
  tilesNear(tiles: readonly PlacedTile[], [left, bottom, wide, high]: Strip, { type }: InnerLayer): PlacedTile[] {
    const { view } = this.frame ?? {};
    if (!view?.isUpright) return [...tiles];
    const { at, world, middle, height, ratio } = view;
    const reach = type === "symbol" ? LABEL_REACH_PX * ratio : 1;
    const meets = (start: number, side: number, from: number, length: number): boolean =>
      start - reach < from + length && start + side + reach > from;
    return tiles.filter(({ canonical: { z, x, y }, wrap: turns }) => {
      const side = world / 2 ** z;
      const [column, row] = [(x + turns * 2 ** z) * side, y * side];
      return (
        meets(column - at.x + middle.x, side, left, wide) &&
        meets(row - at.y + middle.y, side, height - bottom - high, high)
      );
    });
  }

  private viewOf(map: MapRenderer): View {
    const { transform } = insideOf(map);
    const { zoom, bearing, pitch, width: wide, height: high, center, worldSize, centerOffset } = transform;
    const { width, height } = map.getCanvas();
    const ratio = width / wide;
    const world = worldSize * ratio;
    const shape = [zoom, bearing, pitch, wide, high, width, height, centerOffset.x, centerOffset.y].join();
    return {
      ...{ width, height, shape, world, ratio },
      at: { x: mercX(center.lng) * world, y: mercY(center.lat) * world },
      middle: { x: width / 2 + centerOffset.x * ratio, y: height / 2 + centerOffset.y * ratio },
      isUpright: bearing === 0 && pitch === 0,
    };
  }

  render(): void {
    this.guarded(() => this.drawOrCopy());
  }

  private drawOrCopy(): void {
    const { frame, gl, drawing, shapeBefore } = this;
    if (!frame || !gl || !drawing || gl.isContextLost()) return;
    const { view, state, move, style, position, painter } = frame;
    this.shapeBefore = view.shape;
    if (move) {
      this.draw(gl, drawing, move);
      this.frames[move.strips.length > 0 ? "moved" : "kept"] += 1;
      const { x, y } = move.offset;
      for (const strip of move.strips) this.take(gl, strip, move.offset);
      this.copy = { state: state ?? [], shape: view.shape, at: view.at, x, y };
      return;
    }
    this.frames.whole += 1;
    this.copy = null;
    // Of a chart that is zoomed nothing is worth keeping, nor of one that changed while it was drawn.
    const isSteady = state !== null && view.shape === shapeBefore;
    if (!isSteady || !same(stateOf(style, position, painter.transform.zoom), state)) return;
    this.fit(gl, drawing, view);
    this.take(gl, [0, 0, view.width, view.height], { x: 0, y: 0 });
    this.copy = { state, shape: view.shape, at: view.at, x: 0, y: 0 };
  }

  private fit(gl: WebGL2RenderingContext, drawing: Drawing, { width, height }: Surface): void {
    if (width === this.size.width && height === this.size.height) return;
    // The room of a texture is set once.
    gl.deleteTexture(drawing.texture);
    const texture = gl.createTexture();
    gl.bindTexture(gl.TEXTURE_2D, texture);
    gl.texStorage2D(gl.TEXTURE_2D, 1, gl.RGBA8, width, height);
    for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER]) {
      gl.texParameteri(gl.TEXTURE_2D, filter, gl.NEAREST);
    }
    this.drawing = { ...drawing, texture };
    this.size = { width, height };
  }

  /** From the screen into the copy, which goes on at its other edge. */
  private take(gl: WebGL2RenderingContext, strip: Strip, offset: Offset): void {
    gl.activeTexture(gl.TEXTURE0);
    gl.bindTexture(gl.TEXTURE_2D, this.drawing?.texture ?? null);
    for (const { to, from } of copyPieces(strip, offset, this.size)) {
      gl.copyTexSubImage2D(gl.TEXTURE_2D, 0, to.x, to.y, ...from);
    }
  }

  private draw(gl: WebGL2RenderingContext, { program, at, vao, texture }: Drawing, { offset, rest }: KeptMove): void {
    gl.useProgram(program);
    gl.bindVertexArray(vao);
    for (const test of [gl.DEPTH_TEST, gl.STENCIL_TEST, gl.CULL_FACE, gl.BLEND]) gl.disable(test);
    gl.activeTexture(gl.TEXTURE0);
    gl.bindTexture(gl.TEXTURE_2D, texture);
    gl.uniform1i(at("uCopy"), 0);
    gl.uniform2i(at("uOffset"), offset.x, offset.y);
    gl.enable(gl.SCISSOR_TEST);
    gl.scissor(...rest);
    gl.drawArrays(gl.TRIANGLES, 0, 3);
    gl.disable(gl.SCISSOR_TEST);
    gl.bindVertexArray(null);
  }

  // Whole pixels -------------------------------------------------------------------------------------------------------

  /** A copy can only move by whole pixels. Nobody sees the chart stand half a pixel beside its place while it moves. */
  private snap(map: MapRenderer): void {
    const { copy } = this;
    if (!copy || !isCameraMoving(map)) return;
    const { transform } = insideOf(map);
    const { shape, at, world, isUpright } = this.viewOf(map);
    if (shape !== copy.shape || !isUpright) return;
    const x = copy.at.x + Math.round(at.x - copy.at.x);
    const y = copy.at.y + Math.round(at.y - copy.at.y);
    if (x === at.x && y === at.y) return;
    this.trueCentre = transform.center;
    transform.setCenter(new LngLat(lonOfMercX(x / world), latOfMercY(y / world)));
  }

  private unsnap(): void {
    const { map, trueCentre } = this;
    this.trueCentre = null;
    if (map && trueCentre) insideOf(map).transform.setCenter(trueCentre);
  }
}

/** All that the layers beneath draw from, but for the camera. Null where one of them does not tell. */
function stateOf(style: InnerStyle, position: number, zoom: number): readonly unknown[] | null {
  const state: unknown[] = [];
  const sources = new Set<string>();
  const layers = style._order.slice(0, position).flatMap((id) => style._layers[id] ?? []);
  const shown = layers.filter((layer) => !layer.isHidden(zoom));
  state.push(labelsOf(style, shown));
  for (const layer of shown) {
    state.push(layer.id, layer.paint, layer.layout);
    if (layer.source !== undefined) sources.add(layer.source);
    if (!layer.implementation) continue;
    if (!isKept(layer.implementation)) return null;
    state.push(...layer.implementation.pictureState());
  }
  for (const id of sources) {
    const tiles = style.tileManagers[id];
    state.push(id, tiles?._source.texture);
    for (const key of tiles?.getRenderableIds(true) ?? []) state.push(key, tiles?.getTileByID(key)?.timeAdded);
  }
  return state;
}

const labels = new WeakMap<object, string>();

/** Which labels of some layers stand. Those of boats are placed anew again and again, and mostly move no others. */
function labelsOf({ placement, tileManagers }: InnerStyle, layers: readonly InnerLayer[]): string {
  if (!placement) return "";
  let text = labels.get(placement);
  if (text === undefined) {
    const standing: string[] = [];
    for (const layer of layers) {
      if (layer.type !== "symbol" || layer.source === undefined) continue;
      const tiles = tileManagers[layer.source];
      for (const key of tiles?.getRenderableIds(true) ?? []) {
        const { symbolInstances: all } = tiles?.getTileByID(key)?.getBucket?.(layer) ?? {};
        for (let i = 0; i < (all?.length ?? 0); i += 1) {
          const id = all?.get(i).crossTileID ?? 0;
          const { text: words, icon } = placement.opacities[id] ?? {};
          standing.push(`${id}${words?.placed ? "t" : ""}${icon?.placed ? "i" : ""}`);
        }
      }
    }
    text = standing.join();
    labels.set(placement, text);
  }
  return text;
}

function wrapPainter(shared: InnerPainter): void {
  const { render, renderLayer, _renderTileClippingMasks: renderMasks } = shared;
  shared.render = function (style, options) {
    const chart = kept.get(style.map);
    chart?.begin();
    if (chart) drawn.set(this, chart);
    try {
      render.call(this, style, options);
    } finally {
      drawn.delete(this);
      chart?.end();
    }
  };
  const stripsOf = (painter: InnerPainter): readonly Strip[] | null =>
    painter.renderPass === "offscreen" ? null : (drawn.get(painter)?.stripsFor(painter) ?? null);
  shared.renderLayer = function (painter, tiles, layer, ...rest) {
    const strips = stripsOf(this);
    const chart = drawn.get(this);
    if (!strips || !chart) {
      renderLayer.call(this, painter, tiles, layer, ...rest);
      return;
    }
    const { gl } = this.context;
    const [places, ...more] = rest;
    const isTiled = IN_TILES.has(layer.type) && Array.isArray(places);
    for (const strip of strips) {
      const near = isTiled ? chart.tilesNear(places, strip, layer) : places;
      if (isTiled && (near as readonly PlacedTile[]).length === 0) continue;
      chart.clip = strip;
      gl.enable(gl.SCISSOR_TEST);
      gl.scissor(...strip);
      renderLayer.call(this, painter, tiles, layer, near, ...more);
    }
    chart.clip = null;
    gl.disable(gl.SCISSOR_TEST);
  };
  shared._renderTileClippingMasks = function (layer, ...rest) {
    if (stripsOf(this)?.length !== 0) renderMasks.call(this, layer, ...rest);
  };
}
