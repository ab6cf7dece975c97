// Lays the relief's tiles on the chart: their coverage in ink, on the land alone.
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import { compileProgram, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";
import { placeTile, TILE_VERTEX, type WorldTile } from "../gpu/tileQuad.ts";

/**
 * Turns the pixel, counted from the top, into a place in each land mask. The first mask that holds
 * the place decides: 2 means land throughout, otherwise the texel is read, from 0 to 255. Outside
 * both masks nothing is inked.
 */
const FRAGMENT = `#version 300 es
precision highp float;
precision highp usampler2D;
uniform sampler2D uCoverage;
uniform vec2 uWeights;
uniform vec4 uInk;
uniform usampler2D uLand0, uLand1;
uniform int uLand0On, uLand1On;
uniform vec2 uLand0Size, uLand1Size;
uniform vec3 uLand0R0, uLand0R1, uLand1R0, uLand1R1;
uniform float uLandScreenH;
in vec2 vAt;
out vec4 oColour;

bool holds(int on, vec2 at, vec2 size) {
  return on != 0 && all(greaterThanEqual(at, vec2(0.0))) && all(lessThan(at, size));
}

float land() {
  vec3 here = vec3(gl_FragCoord.x, uLandScreenH - gl_FragCoord.y, 1.0);
  vec2 at = vec2(dot(uLand0R0, here), dot(uLand0R1, here));
  if (holds(uLand0On, at, uLand0Size)) return uLand0On == 2 ? 1.0 : float(texelFetch(uLand0, ivec2(at), 0).r) / 255.0;
  at = vec2(dot(uLand1R0, here), dot(uLand1R1, here));
  if (holds(uLand1On, at, uLand1Size)) return uLand1On == 2 ? 1.0 : float(texelFetch(uLand1, ivec2(at), 0).r) / 255.0;
  return 0.0;
}

void main() {
  float coverage = dot(texture(uCoverage, vAt).rg, uWeights);
  if (coverage <= 0.002) discard;
  oColour = uInk * coverage * land();
}`;

/** One texture, or a square part of it, over one tile. */
export interface DrawnTexture {
  readonly texture: WebGLTexture;
  readonly place: WorldTile;
  /** The part's corner and side, 0 to 1. */
  readonly part: readonly [x: number, y: number, side: number];
  /**
   * Shares of the red and green channels: coverages 0.6 and 0.2 at weights of a half each give
   * 0.4. A texture with one channel reads 0 for green.
   */
  readonly weights: readonly [number, number];
  readonly visibility: number;
}

/** Red, green, blue and opacity, 0 to 1. */
export type InkColour = readonly [number, number, number, number];

/** Lends the land masks to a program, from a texture unit on. */
export interface LandMasks {
  /**
   * Sets uniforms, so the program must already be in use.
   */
  bindLand(gl: WebGL2RenderingContext, at: UniformLookup, firstUnit: number): void;
}

export class ReliefComposite {
  private readonly gl: WebGL2RenderingContext;
  private readonly program: WebGLProgram;
  private readonly at: UniformLookup;
  private readonly vao: WebGLVertexArrayObject | null;

  constructor(gl: WebGL2RenderingContext) {
    this.gl = gl;
    this.program = compileProgram(gl, FRAGMENT, "hachures", TILE_VERTEX);
    this.at = uniformLookup(gl, this.program);
    this.vao = gl.createVertexArray();
  }

  draw(cam: ChartCamera, land: LandMasks, [red, green, blue, alpha]: InkColour, tiles: readonly DrawnTexture[]): void {
    // Leaves before any state is touched.
    if (tiles.length === 0) return;
    const { gl, at } = this;
    gl.useProgram(this.program);
    gl.bindVertexArray(this.vao);
    for (const test of [gl.DEPTH_TEST, gl.STENCIL_TEST, gl.CULL_FACE]) gl.disable(test);
    gl.enable(gl.BLEND);
    // Colours arrive already multiplied by their opacity, hence ONE for the source.
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
    gl.uniform1i(at("uCoverage"), 0);
    // Unit 0 is kept for the coverage, so the masks start at 1.
    land.bindLand(gl, at, 1);
    // Binding the masks may leave another unit active, and the loop binds its textures to the
    // active one.
    gl.activeTexture(gl.TEXTURE0);
    for (const { texture, place, part, weights, visibility } of tiles) {
      const opacity = alpha * visibility;
      gl.bindTexture(gl.TEXTURE_2D, texture);
      // Red 0.2 at alpha 0.8 and visibility 0.5 goes in as 0.08, with opacity 0.4. The shader then
      // scales all four by coverage and land, which keeps them in step.
      gl.uniform4f(at("uInk"), red * opacity, green * opacity, blue * opacity, opacity);
      gl.uniform2f(at("uWeights"), ...weights);
      // The part is square, so its side serves as both width and height.
      gl.uniform4f(at("uPart"), part[0], part[1], part[2], part[2]);
      placeTile(gl, at, cam, place);
      gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
    }
    gl.bindVertexArray(null);
  }

  /**
   * The tiles' textures and the land masks stay with whoever made them.
   */
  dispose(): void {
    this.gl.deleteProgram(this.program);
    this.gl.deleteVertexArray(this.vao);
  }
}
