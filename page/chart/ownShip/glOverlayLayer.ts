// The base of the chart's small layers drawn by the graphics processor: a program, two colours and a box to draw in.
import { CustomGlLayer } from "../gpu/customGlLayer.ts";
import { type ColourParts, parseColourText } from "../gpu/glColour.ts";
import { compileProgram, FULL_SCREEN, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";
import type { LinePalette } from "../map/chartHost.ts";
import { mapSize } from "../renderer/rendererInside.ts";

/** Black for a text that is no colour. */
export const channelsOf = (colour: string): ColourParts => parseColourText(colour) ?? [0, 0, 0];

/** The drawing buffer, and how many of its pixels make a CSS pixel. */
export interface Surface {
  readonly gl: WebGL2RenderingContext;
  readonly ratio: number;
  readonly width: number;
  readonly height: number;
}

export abstract class GlOverlayLayer extends CustomGlLayer {
  readonly id: string;
  /** Covers everything: the scissor box says what is drawn. */
  protected readonly vertexSource: string = FULL_SCREEN;
  protected abstract readonly fragmentSource: string;
  protected core: ColourParts = [0, 0, 0];
  protected casing: ColourParts = [1, 1, 1];
  private prog: WebGLProgram | null = null;
  private vao: WebGLVertexArrayObject | null = null;
  private uniforms: UniformLookup = () => null;

  constructor(id: string) {
    super();
    this.id = id;
  }

  protected build(gl: WebGL2RenderingContext): void {
    this.prog = null;
    this.prog = compileProgram(gl, this.fragmentSource, this.glName, this.vertexSource);
    this.uniforms = uniformLookup(gl, this.prog);
    this.vao = gl.createVertexArray();
  }

  protected free(gl: WebGL2RenderingContext): void {
    gl.deleteProgram(this.prog);
    gl.deleteVertexArray(this.vao);
    this.prog = null;
    this.vao = null;
  }

  render(context: WebGLRenderingContext | WebGL2RenderingContext): void {
    const gl = context as WebGL2RenderingContext;
    const { map, prog, vao } = this;
    if (!map || !prog || !vao || gl.isContextLost()) return;
    const { drawingBufferWidth: width, drawingBufferHeight: height } = gl;
    const ratio = width / Math.max(1, mapSize(map).width);
    gl.useProgram(prog);
    gl.bindVertexArray(vao);
    gl.disable(gl.CULL_FACE);
    gl.enable(gl.BLEND);
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
    gl.enable(gl.SCISSOR_TEST);
    this.draw({ gl, ratio, width, height });
    gl.disable(gl.SCISSOR_TEST);
    gl.bindVertexArray(null);
  }

  protected abstract draw(surface: Surface): void;

  protected u(name: string): WebGLUniformLocation | null {
    return this.uniforms(name);
  }

  setPalette({ core, casing }: LinePalette): void {
    this.core = channelsOf(core);
    this.casing = channelsOf(casing);
    this.map?.triggerRepaint();
  }
}

/**
 * Limits drawing to the box about points in device pixels, grown on all sides. Answers false where nothing of it lies in
 * the buffer.
 */
export function scissorAbout(
  { gl, width, height }: Surface,
  points: readonly (readonly [x: number, y: number])[],
  margin: number,
): boolean {
  let [left, top, right, bottom] = [width, height, 0, 0];
  for (const [x, y] of points) {
    left = Math.min(left, x - margin);
    top = Math.min(top, y - margin);
    right = Math.max(right, x + margin);
    bottom = Math.max(bottom, y + margin);
  }
  left = Math.max(0, Math.floor(left));
  top = Math.max(0, Math.floor(top));
  right = Math.min(width, Math.ceil(right));
  bottom = Math.min(height, Math.ceil(bottom));
  if (!(right > left && bottom > top)) return false;
  // The buffer counts its rows from below.
  gl.scissor(left, height - bottom, right - left, bottom - top);
  return true;
}
