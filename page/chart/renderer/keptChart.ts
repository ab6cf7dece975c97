// Keeps a copy of the drawn chart: while only boats and the like move above it, or it is panned, it is not drawn anew.
import { LngLat, type Map as MapRenderer } from "maplibre-gl";
import { latOfMercY, lonOfMercX } from "../../../src/geo.ts";
import type { Strip } from "../depth/depthLayer.ts";
import { CustomGlLayer } from "../gpu/customGlLayer.ts";
import { compileProgram, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";
import { type ScreenTexture, screenTexture } from "../gpu/screenTexture.ts";
import { copyPieces, type KeptMove, moveBetween, type PixelPoint } from "./keptMove.ts";
import { isCameraMoving } from "./movingCamera.ts";
import { drawMissingParts, type FrameKeeper, type MissingParts } from "./partialFrames.ts";
import { type PictureState, pictureBeneath, samePicture } from "./pictureState.ts";
import { type InnerPainter, type InnerStyle, insideOf } from "./rendererInside.ts";
import { type ScreenView, screenView } from "./screenView.ts";

const FRAGMENT = `#version 300 es
precision highp float;
precision highp int;
uniform highp sampler2D uCopy;
uniform ivec2 uOffset;
out vec4 oColour;
void main() {
  oColour = texelFetch(uCopy, (ivec2(gl_FragCoord.xy) + uOffset) % textureSize(uCopy, 0), 0);
}`;

interface Copy {
  readonly state: PictureState;
  readonly shape: string;
  /** Where the camera was. */
  readonly at: PixelPoint;
  readonly offset: PixelPoint;
}

interface Frame {
  readonly painter: InnerPainter;
  readonly style: InnerStyle;
  /** Of the copy among the layers: those before it are in it. */
  readonly position: number;
  readonly view: ScreenView;
  readonly state: PictureState | null;
  /** Null: the layers are drawn. */
  readonly move: KeptMove | null;
}

interface Drawing {
  readonly program: WebGLProgram;
  readonly at: UniformLookup;
  readonly vao: WebGLVertexArrayObject | null;
}

export class KeptChart extends CustomGlLayer implements FrameKeeper {
  readonly id = "kept-chart";
  /** So that nothing above is drawn before what lies beneath. */
  override readonly renderingMode = "3d";
  protected readonly glName = "kept chart";
  /** How many frames were drawn whole, out of the copy, and out of the copy after a move. */
  readonly frames = { whole: 0, kept: 0, moved: 0 };
  isOn = true;

  private drawing: Drawing | null = null;
  private texture: ScreenTexture | null = null;
  private copy: Copy | null = null;
  private frame: Frame | null = null;
  private shapeBefore = "";
  /** Where the camera truly is, while it stands on whole pixels for one frame. */
  private trueCentre: LngLat | null = null;

  /** Answers false where the renderer is not as it is known. */
  install(map: MapRenderer): boolean {
    const queue = insideOf(map)._renderTaskQueue;
    if (!queue || !drawMissingParts(map, this)) return false;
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
    this.drawing = { program, at: uniformLookup(gl, program), vao: gl.createVertexArray() };
  }

  protected free(gl: WebGL2RenderingContext): void {
    gl.deleteProgram(this.drawing?.program ?? null);
    gl.deleteVertexArray(this.drawing?.vao ?? null);
    gl.deleteTexture(this.texture?.texture ?? null);
    this.drawing = null;
    this.forget();
  }

  private forget(): void {
    this.copy = null;
    this.texture = null;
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

  missing(painter: InnerPainter): MissingParts | null {
    this.guarded(() => this.decide(painter));
    const { frame } = this;
    return frame?.move ? { strips: frame.move.strips, position: frame.position } : null;
  }

  end(): void {
    this.frame = null;
    this.unsnap();
  }

  private decide(painter: InnerPainter): void {
    const { map, copy } = this;
    const style = map && insideOf(map).style;
    const position = style?._order.indexOf(this.id) ?? -1;
    if (!map || !style || position < 0) return;
    const view = screenView(map);
    const state = pictureBeneath(style, position, painter.transform.zoom);
    const fits = copy !== null && copy.shape === view.shape && samePicture(copy.state, state);
    const isMoved = view.at.x !== copy?.at.x || view.at.y !== copy.at.y;
    // A turned chart does not move along the rows of its pixels.
    const move = fits && (view.isUpright || !isMoved) ? moveBetween(copy.offset, copy.at, view.at, view) : null;
    this.frame = { painter, style, position, view, state, move };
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
      for (const strip of move.strips) this.take(gl, strip, move.offset);
      this.copy = { state: state ?? [], shape: view.shape, at: view.at, offset: move.offset };
      return;
    }
    this.frames.whole += 1;
    this.copy = null;
    // Of a chart that is zoomed nothing is worth keeping, nor of one that changed while it was drawn.
    const isSteady = state !== null && view.shape === shapeBefore;
    if (!isSteady || !samePicture(pictureBeneath(style, position, painter.transform.zoom), state)) return;
    this.texture = screenTexture(gl, this.texture, view);
    const offset = { x: 0, y: 0 };
    this.take(gl, [0, 0, view.width, view.height], offset);
    this.copy = { state, shape: view.shape, at: view.at, offset };
  }

  /** From the screen into the copy, which goes on at its other edge. */
  private take(gl: WebGL2RenderingContext, strip: Strip, offset: PixelPoint): void {
    gl.activeTexture(gl.TEXTURE0);
    if (!this.texture) return;
    gl.bindTexture(gl.TEXTURE_2D, this.texture.texture);
    for (const { to, from } of copyPieces(strip, offset, this.texture)) {
      gl.copyTexSubImage2D(gl.TEXTURE_2D, 0, to.x, to.y, ...from);
    }
  }

  private draw(gl: WebGL2RenderingContext, { program, at, vao }: Drawing, { offset, rest }: KeptMove): void {
    gl.useProgram(program);
    gl.bindVertexArray(vao);
    for (const test of [gl.DEPTH_TEST, gl.STENCIL_TEST, gl.CULL_FACE, gl.BLEND]) gl.disable(test);
    gl.activeTexture(gl.TEXTURE0);
    gl.bindTexture(gl.TEXTURE_2D, this.texture?.texture ?? null);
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
    const { shape, at, world, isUpright } = screenView(map);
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
