// Squares of the world as the map's camera shows them, for layers that draw tiles of their own.
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import { DEG, mercX, mercY } from "../../../src/geo.ts";
import type { UniformLookup } from "./glProgram.ts";

/** Gives the fragment its place in the texture, `vAt`: the part `uPart` of it covers the tile. */
export const TILE_VERTEX = `#version 300 es
uniform vec2 uCorner, uRight, uDown;
uniform vec4 uPart;
out vec2 vAt;
void main() {
  vec2 corner = vec2(float(gl_VertexID & 1), float(gl_VertexID >> 1));
  vAt = uPart.xy + corner * uPart.zw;
  gl_Position = vec4(uCorner + uRight * corner.x + uDown * corner.y, 0.0, 1.0);
}`;

/** A square of the world, its column not wrapped. */
export interface WorldTile {
  readonly z: number;
  readonly x: number;
  readonly y: number;
}

/** Across the world, 0 to 1; columns may go on beyond either edge. */
export interface WorldBox {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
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

export function placeTile(
  gl: WebGL2RenderingContext,
  at: UniformLookup,
  cam: ChartCamera,
  { z, x, y }: WorldTile,
): void {
  const count = 2 ** z;
  placeBox(gl, at, cam, { left: x / count, right: (x + 1) / count, top: y / count, bottom: (y + 1) / count });
}

/** Worked out here, for the processor's numbers are too coarse for places in the world. */
export function placeBox(gl: WebGL2RenderingContext, at: UniformLookup, cam: ChartCamera, box: WorldBox): void {
  const [cos, sin] = turnOf(cam);
  const world = 512 * 2 ** cam.zoom;
  const clip = (toEast: number, toSouth: number) =>
    [
      (2 * world * (cos * toEast + sin * toSouth)) / cam.cssWidth,
      (-2 * world * (cos * toSouth - sin * toEast)) / cam.cssHeight,
    ] as const;
  gl.uniform2f(at("uCorner"), ...clip(box.left - mercX(cam.lon), box.top - mercY(cam.lat)));
  gl.uniform2f(at("uRight"), ...clip(box.right - box.left, 0));
  gl.uniform2f(at("uDown"), ...clip(0, box.bottom - box.top));
}
