// Finds out on the graphics processor whether a picture is opaque throughout: then nothing beneath it has to be drawn.
import { compileProgram, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";
import type { ChartImage } from "./chartImages.ts";
import { imageHeight, imageWidth } from "./imagePlacement.ts";

/** Side of the small target that the picture is drawn into piece by piece. */
const TILE = 256;

/**
 * A fragment survives where the picture's alpha is below 255, so a single surviving sample proves
 * that the picture is not opaque. The last tiles may reach past the picture's edge; fragments
 * there are discarded and do not count.
 */
const PROBE = `#version 300 es
precision highp float;
precision highp int;
precision highp usampler2D;
uniform usampler2D uImg;
uniform ivec2 uAt, uImgSize;
out vec4 colour;
void main() {
  ivec2 at = uAt + ivec2(gl_FragCoord.xy);
  if (at.x >= uImgSize.x || at.y >= uImgSize.y || texelFetch(uImg, at, 0).a == 255u) discard;
  colour = vec4(1.0);
}`;

/**
 * The first `probe` of an image starts a query, a later one collects the answer, and `isOpaque`
 * reads it from then on. One query runs at a time: if another image comes before the answer is in,
 * the pending query is dropped unanswered.
 */
export class OpacityProbe {
  private readonly gl: WebGL2RenderingContext;
  private readonly program: WebGLProgram;
  private readonly at: UniformLookup;
  private readonly framebuffer: WebGLFramebuffer;
  private readonly target: WebGLRenderbuffer;
  private readonly vao: WebGLVertexArrayObject;
  private running: { readonly query: WebGLQuery; readonly image: ChartImage } | null = null;
  /**
   * Keyed by the image object, so an answered image is not examined again and its answer goes when
   * the object does.
   */
  private readonly found = new WeakMap<ChartImage, boolean>();

  constructor(gl: WebGL2RenderingContext) {
    this.gl = gl;
    this.program = compileProgram(gl, PROBE, "chart opacity probe");
    this.at = uniformLookup(gl, this.program);
    this.framebuffer = gl.createFramebuffer();
    this.target = gl.createRenderbuffer();
    this.vao = gl.createVertexArray();
    gl.bindRenderbuffer(gl.RENDERBUFFER, this.target);
    gl.renderbufferStorage(gl.RENDERBUFFER, gl.R8, TILE, TILE);
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.framebuffer);
    gl.framebufferRenderbuffer(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.RENDERBUFFER, this.target);
    gl.bindFramebuffer(gl.FRAMEBUFFER, null);
  }

  /** False also while it is not known. */
  isOpaque(image: ChartImage): boolean {
    return this.found.get(image) === true;
  }

  /** After each drawing. Never waits for the graphics processor. */
  probe(image: ChartImage): void {
    const { gl, running } = this;
    if (running) {
      if (running.image === image) {
        // An unfinished query is left for the next call. The result is inverted, since a passed
        // sample means a pixel that is not opaque.
        if (!gl.getQueryParameter(running.query, gl.QUERY_RESULT_AVAILABLE)) return;
        this.found.set(image, !gl.getQueryParameter(running.query, gl.QUERY_RESULT));
      }
      gl.deleteQuery(running.query);
      this.running = null;
    }
    if (!this.found.has(image)) this.start(image);
  }

  private start(image: ChartImage): void {
    const { gl, at } = this;
    const query = gl.createQuery();
    const [width, height] = [imageWidth(image), imageHeight(image)];
    gl.bindVertexArray(this.vao);
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.framebuffer);
    gl.viewport(0, 0, TILE, TILE);
    // Samples are counted even though no colour is written.
    gl.colorMask(false, false, false, false);
    for (const test of [gl.BLEND, gl.DEPTH_TEST, gl.STENCIL_TEST, gl.SCISSOR_TEST]) gl.disable(test);
    gl.useProgram(this.program);
    gl.activeTexture(gl.TEXTURE0);
    gl.bindTexture(gl.TEXTURE_2D, image.tex.texture);
    gl.uniform1i(at("uImg"), 0);
    gl.uniform2i(at("uImgSize"), width, height);
    // The conservative form may report samples where none passed, but not the reverse. An error
    // can only make an opaque picture count as not opaque, which costs some drawing.
    gl.beginQuery(gl.ANY_SAMPLES_PASSED_CONSERVATIVE, query);
    // A picture of 600 by 400 pixels takes x = 0, 256, 512 and y = 0, 256, so six draws under one
    // query.
    for (let y = 0; y < height; y += TILE) {
      for (let x = 0; x < width; x += TILE) {
        gl.uniform2i(at("uAt"), x, y);
        gl.drawArrays(gl.TRIANGLES, 0, 3);
      }
    }
    gl.endQuery(gl.ANY_SAMPLES_PASSED_CONSERVATIVE);
    // The four tests stay disabled and the program in use; whoever draws next must set them.
    gl.colorMask(true, true, true, true);
    gl.bindFramebuffer(gl.FRAMEBUFFER, null);
    gl.viewport(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight);
    gl.bindVertexArray(null);
    this.running = { query, image };
  }

  dispose(): void {
    const { gl } = this;
    gl.deleteProgram(this.program);
    gl.deleteFramebuffer(this.framebuffer);
    gl.deleteRenderbuffer(this.target);
    gl.deleteVertexArray(this.vao);
    if (this.running) gl.deleteQuery(this.running.query);
  }
}
