// Where world and screen lie to each other in one frame, and how fast the wind drifts over them.
import { DEG } from "../../../src/geo.ts";

/** The true wind. */
export interface WindField {
  /** Where it blows from, degrees true. */
  readonly fromDeg: number;
  readonly speedKt: number;
}

/** Screen x = `ox` + `a` (x − `mx`) + `b` (y − `my`), and y likewise with `c` and `d`. CSS pixels and Mercator units. */
export interface WindView {
  readonly a: number;
  readonly b: number;
  readonly c: number;
  readonly d: number;
  readonly ox: number;
  readonly oy: number;
  readonly mx: number;
  readonly my: number;
  readonly det: number;
  /** Pixels of the screen in a unit of the world. */
  readonly scale: number;
  /** Where particles live: the screen, grown to windward. */
  readonly x0: number;
  readonly x1: number;
  readonly y0: number;
  readonly y1: number;
  readonly w: number;
  readonly h: number;
  /** Of the particles, units of the world a second. */
  readonly vx: number;
  readonly vy: number;
}

/** The camera about the map's centre: that point on screen and in the world, and a small step east and south of it. */
export interface CameraSample {
  readonly centre: readonly [x: number, y: number];
  readonly world: readonly [x: number, y: number];
  readonly step: number;
  readonly east: readonly [x: number, y: number];
  readonly south: readonly [x: number, y: number];
}

/** Pixels a second for each knot. */
export const SPEED_PX = 3.2;
/** So long a particle drifts at most before it is in sight. */
const TRAVEL_S = 5;

export function windView(camera: CameraSample, w: number, h: number, { fromDeg, speedKt }: WindField): WindView {
  const { centre, world, step, east, south } = camera;
  const [ox, oy] = centre;
  const a = (east[0] - ox) / step;
  const c = (east[1] - oy) / step;
  const b = (south[0] - ox) / step;
  const d = (south[1] - oy) / step;
  const det = a * d - b * c;
  const scale = Math.sqrt(Math.abs(det));
  const toward = (fromDeg + 180) * DEG;
  const [ux, uy] = [Math.sin(toward), -Math.cos(toward)];
  const speedPx = speedKt * SPEED_PX;
  const margin = Math.min(speedPx * TRAVEL_S, Math.max(w, h) / 2);
  const across = -margin * ((a * ux + b * uy) / scale);
  const down = -margin * ((c * ux + d * uy) / scale);
  return {
    ...{ a, b, c, d, ox, oy, mx: world[0], my: world[1], det, scale, w, h },
    x0: Math.min(0, across),
    x1: w + Math.max(0, across),
    y0: Math.min(0, down),
    y1: h + Math.max(0, down),
    vx: (ux * speedPx) / scale,
    vy: (uy * speedPx) / scale,
  };
}

export const screenX = (view: WindView, x: number, y: number): number =>
  view.ox + view.a * (x - view.mx) + view.b * (y - view.my);
export const screenY = (view: WindView, x: number, y: number): number =>
  view.oy + view.c * (x - view.mx) + view.d * (y - view.my);

export function worldAt({ a, b, c, d, det, mx, my, ox, oy }: WindView, x: number, y: number): [x: number, y: number] {
  const [dx, dy] = [x - ox, y - oy];
  return [mx + (d * dx - b * dy) / det, my + (a * dy - c * dx) / det];
}

export const isSameView = (one: WindView, other: WindView): boolean =>
  (Object.keys(one) as (keyof WindView)[]).every((key) => one[key] === other[key]);

/** A turn and a shift of the screen, column by column. */
export interface RigidShift {
  readonly turn: readonly [number, number, number, number];
  readonly move: readonly [x: number, y: number];
}

const RIGID = 1e-6;

/** What leads from one view to the next; null where that is more than a pan or a turn. */
export function viewShift(from: WindView, to: WindView): RigidShift | null {
  const m00 = (to.a * from.d - to.b * from.c) / from.det;
  const m01 = (to.b * from.a - to.a * from.b) / from.det;
  const m10 = (to.c * from.d - to.d * from.c) / from.det;
  const m11 = (to.d * from.a - to.c * from.b) / from.det;
  const isRigid =
    Math.abs(m00 * m11 - m01 * m10 - 1) <= RIGID &&
    Math.abs(m00 * m00 + m10 * m10 - 1) <= RIGID &&
    Math.abs(m00 * m01 + m10 * m11) <= RIGID;
  if (!isRigid) return null;
  const [x, y] = [screenX(to, from.mx, from.my), screenY(to, from.mx, from.my)];
  return {
    turn: [m00, m10, m01, m11],
    move: [x - (m00 * from.ox + m01 * from.oy), y - (m10 * from.ox + m11 * from.oy)],
  };
}
