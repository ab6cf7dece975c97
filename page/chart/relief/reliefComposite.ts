// Lays the relief's tiles on the chart: their coverage in ink, on the land alone.
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import { DEG, mercX, mercY } from "../../../src/geo.ts";
import { compileProgram, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";
import type { WorldBox } from "./hachureTilePlan.ts";

const VERTEX = `#version 300 es
uniform vec2 uCorner, uRight, uDown;
uniform vec4 uPart;
out vec2 vAt;
void main() {
  vec2 corner = vec2(float(gl_VertexID & 1), float(gl_VertexID >> 1));
  vAt = uPart.xy + corner * uPart.zw;
  gl_Position = vec4(uCorner + uRight * corner.x + uDown * corner.y, 0.0, 1.0);
}`;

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

/** A square of the world, its column not wrapped. */
export interface TilePlace {
  readonly z: number;
  readonly x: number;
  readonly y: number;
}

/** One texture, or a square part of it, over one tile. */
export interface DrawnTexture {
  readonly texture: WebGLTexture;
  readonly place: TilePlace;
  /** The part's corner and side, 0 to 1. */
  readonly part: readonly [x: number, y: number, side: number];
  readonly weights: readonly [number, number];
  readonly visibility: number;
}

/** Red, green, blue and opacity, 0 to 1. */
export type Ink = readonly [number, number, number, number];

/** Lends the land masks to a program, from a texture unit on. */
export interface LandSource {
  bindLand(gl: WebGL2RenderingContext, at: UniformLookup, firstUnit: number): void;
}

const turnOf = ({ bearing }: ChartCamera) => [Math.cos(bearing * DEG), Math.sin(bearing * DEG)] as const;

export function worldBoxOf(cam: ChartCamera): WorldBox {
  const [cos, sin] = turnOf(cam).map(Math.abs) as [number, number];
  const world = 2 * 512 * 2 ** cam.zoom;
  const halfWidth = (cos * cam.cssWidth + sin * cam.cssHeight) / world;
  const halfHeight = (sin * cam.cssWidth + cos * cam.cssHeight) / world;
  const [x, y] = [mercX(cam.lon), mercY(cam.lat)];
  return { left: x - halfWidth, right: x + halfWidth, top: y - halfHeight, bottom: y + halfHeight };
}

export class ReliefComposite {
  private readonly gl: WebGL2RenderingContext;
  private readonly program: WebGLProgram;
  private readonly at: UniformLookup;
  private readonly vao: WebGLVertexArrayObject | null;

  constructor(gl: WebGL2RenderingContext) {
    this.gl = gl;
    this.program = compileProgram(gl, FRAGMENT, "hachures", VERTEX);
    this.at = uniformLookup(gl, this.program);
    this.vao = gl.createVertexArray();
  }

  draw(cam: ChartCamera, land: LandSource, [red, green, blue, alpha]: Ink, tiles: readonly DrawnTexture[]): void {
    if (tiles.length === 0) return;
    const { gl, at } = this;
    gl.useProgram(this.program);
    gl.bindVertexArray(this.vao);
    for (const test of [gl.DEPTH_TEST, gl.STENCIL_TEST, gl.CULL_FACE]) gl.disable(test);
    gl.enable(gl.BLEND);
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
    gl.uniform1i(at("uCoverage"), 0);
    land.bindLand(gl, at, 1);
    gl.activeTexture(gl.TEXTURE0);
    for (const { texture, place, part, weights, visibility } of tiles) {
      const opacity = alpha * visibility;
      gl.bindTexture(gl.TEXTURE_2D, texture);
      gl.uniform4f(at("uInk"), red * opacity, green * opacity, blue * opacity, opacity);
      gl.uniform2f(at("uWeights"), ...weights);
      gl.uniform4f(at("uPart"), part[0], part[1], part[2], part[2]);
      this.place(cam, place);
      gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
    }
    gl.bindVertexArray(null);
  }

  /** Worked out here, for the processor's numbers are too coarse for places in the world. */
  private place(cam: ChartCamera, { z, x, y }: TilePlace): void {
    const { gl, at } = this;
    const [cos, sin] = turnOf(cam);
    const world = 512 * 2 ** cam.zoom;
    const side = world / 2 ** z;
    const east = (x / 2 ** z - mercX(cam.lon)) * world;
    const south = (y / 2 ** z - mercY(cam.lat)) * world;
    const clip = (toEast: number, toSouth: number) =>
      [
        (2 * (cos * toEast + sin * toSouth)) / cam.cssWidth,
        (-2 * (cos * toSouth - sin * toEast)) / cam.cssHeight,
      ] as const;
    gl.uniform2f(at("uCorner"), ...clip(east, south));
    gl.uniform2f(at("uRight"), ...clip(side, 0));
    gl.uniform2f(at("uDown"), ...clip(0, side));
  }

  dispose(): void {
    this.gl.deleteProgram(this.program);
    this.gl.deleteVertexArray(this.vao);
  }
}
