// The base of the chart's small layers drawn by the graphics processor: a program, two colours and a box to draw in.
import type { CustomLayerInterface, Map as MapRenderer } from "maplibre-gl";
import { deltaLon } from "../../../src/geo.ts";
import type { ScreenPoint } from "../map/chartHost.ts";

/** Red, green and blue, 0 to 1. */
export type Channels = readonly [red: number, green: number, blue: number];

export interface LinePalette {
  readonly core: string;
  readonly casing: string;
}

/** Of "#rrggbb" or "rgb(r, g, b)". */
export function channelsOf(colour: string): Channels {
  const hex = /^#(..)(..)(..)$/.exec(colour);
  const parts = hex
    ? hex.slice(1).map((pair) => Number.parseInt(pair, 16))
    : (colour.match(/[\d.]+/g) ?? []).map(Number);
  const [red = 0, green = 0, blue = 0] = parts;
  return [red / 255, green / 255, blue / 255];
}

/** The drawing buffer, and how many of its pixels make a CSS pixel. */
export interface Surface {
  readonly gl: WebGL2RenderingContext;
  readonly ratio: number;
  readonly width: number;
  readonly height: number;
}

/** Covers everything: the scissor box says what is drawn. */
const FULL_SCREEN = `#version 300 es
void main() {
  gl_Position = vec4(float((gl_VertexID & 1) << 2) - 1.0, float((gl_VertexID & 2) << 1) - 1.0, 0.0, 1.0);
}`;

export abstract class GlOverlayLayer implements CustomLayerInterface {
  readonly type = "custom";
  readonly renderingMode = "2d";
  readonly id: string;
  protected abstract readonly glName: string;
  protected readonly vertexSource: string = FULL_SCREEN;
  protected abstract readonly fragmentSource: string;
  protected map: MapRenderer | null = null;
  protected core: Channels = [0, 0, 0];
  protected casing: Channels = [1, 1, 1];
  private prog: WebGLProgram | null = null;
  private vao: WebGLVertexArrayObject | null = null;
  private readonly locations = new Map<string, WebGLUniformLocation | null>();

  constructor(id: string) {
    this.id = id;
  }

  /** Again after a lost context came back: what lay in the old one is gone. */
  onAdd(map: MapRenderer, context: WebGLRenderingContext | WebGL2RenderingContext): void {
    const gl = context as WebGL2RenderingContext;
    this.map = map;
    this.locations.clear();
    this.prog = buildProgram(gl, this.glName, this.vertexSource, this.fragmentSource);
    this.vao = gl.createVertexArray();
  }

  onRemove(_map: MapRenderer, context: WebGLRenderingContext | WebGL2RenderingContext): void {
    const gl = context as WebGL2RenderingContext;
    gl.deleteProgram(this.prog);
    gl.deleteVertexArray(this.vao);
    this.prog = null;
    this.vao = null;
    this.map = null;
  }

  render(context: WebGLRenderingContext | WebGL2RenderingContext): void {
    const gl = context as WebGL2RenderingContext;
    const { map, prog, vao } = this;
    if (!map || !prog || !vao || gl.isContextLost()) return;
    const { drawingBufferWidth: width, drawingBufferHeight: height } = gl;
    const ratio = width / Math.max(1, map.getCanvas().clientWidth);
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

  protected u(gl: WebGL2RenderingContext, name: string): WebGLUniformLocation | null {
    let location = this.locations.get(name);
    if (location === undefined) {
      location = this.prog && gl.getUniformLocation(this.prog, name);
      this.locations.set(name, location);
    }
    return location;
  }

  setPalette({ core, casing }: LinePalette): void {
    this.core = channelsOf(core);
    this.casing = channelsOf(casing);
    this.map?.triggerRepaint();
  }
}

/** A position in the world that is in view: west of the antimeridian and east of it lie side by side. */
export function project(map: MapRenderer, lon: number, lat: number): ScreenPoint {
  const { lng } = map.getCenter();
  return map.project([lng + deltaLon(lng, lon), lat]);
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
  const xs = points.map(([x]) => x);
  const ys = points.map(([, y]) => y);
  const left = Math.max(0, Math.floor(Math.min(...xs) - margin));
  const right = Math.min(width, Math.ceil(Math.max(...xs) + margin));
  const top = Math.max(0, Math.floor(Math.min(...ys) - margin));
  const bottom = Math.min(height, Math.ceil(Math.max(...ys) + margin));
  if (!(right > left && bottom > top)) return false;
  // The buffer counts its rows from below.
  gl.scissor(left, height - bottom, right - left, bottom - top);
  return true;
}

function buildProgram(gl: WebGL2RenderingContext, name: string, vertex: string, fragment: string): WebGLProgram | null {
  const program = gl.createProgram();
  if (!program) return null;
  for (const [type, source] of [
    [gl.VERTEX_SHADER, vertex],
    [gl.FRAGMENT_SHADER, fragment],
  ] as const) {
    const shader = gl.createShader(type);
    if (!shader) return null;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
    gl.deleteShader(shader);
  }
  gl.linkProgram(program);
  if (gl.getProgramParameter(program, gl.LINK_STATUS) || gl.isContextLost()) return program;
  const logs = gl.getAttachedShaders(program)?.map((shader) => gl.getShaderInfoLog(shader));
  console.error(`${name}: ${gl.getProgramInfoLog(program)}`, ...(logs ?? []));
  gl.deleteProgram(program);
  return null;
}
