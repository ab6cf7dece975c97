// The own boat's way as seen from a vessel that holds her course or her turn, in that vessel's frame.
import { DEG } from "../../../geo.ts";
import { type ConvexRegion, enterFrac } from "./convexRegion.ts";

/** Both boats' places and velocities, east and north. */
export interface RelativeStart {
  /** The own boat from the vessel, metres. */
  readonly pe: number;
  readonly pn: number;
  readonly ownE: number;
  readonly ownN: number;
  readonly vesselE: number;
  readonly vesselN: number;
}

/** How the vessel heads, in radians, and turns, in radians a second. */
export interface Turn {
  readonly heading: number;
  readonly w: number;
}

/** No step of the way turns the vessel by more. */
const STEP_TURN = 10 * DEG;
const STRAIGHT = 1e-9;

/** How many steps so many seconds of the turn need. */
function stepsFor({ w }: Turn, seconds: number): number {
  return Math.max(1, Math.ceil((Math.abs(w) * seconds) / STEP_TURN));
}

/** Numbers in a row of `frames`. */
export const FRAME = 5;

/**
 * The vessel's frame at equal steps from now to `seconds` ahead, `FRAME` numbers each: the time, how far a metre per
 * second has led her ahead and to starboard, and the sine and cosine of her heading.
 */
export function framesOf(
  { heading, w }: Turn,
  seconds: number,
  steps = stepsFor({ heading, w }, seconds),
): Float64Array {
  const frames = new Float64Array((steps + 1) * FRAME);
  const isStraight = Math.abs(w) < STRAIGHT;
  for (let k = 0; k <= steps; k++) {
    const t = (seconds * k) / steps;
    const at = k * FRAME;
    frames[at] = t;
    frames[at + 1] = isStraight ? t : Math.sin(w * t) / w;
    frames[at + 2] = isStraight ? 0 : (1 - Math.cos(w * t)) / w;
    frames[at + 3] = isStraight && k > 0 ? (frames[3] as number) : Math.sin(heading + w * t);
    frames[at + 4] = isStraight && k > 0 ? (frames[4] as number) : Math.cos(heading + w * t);
  }
  return frames;
}

/** The own boat's place in the frame of row `k`, two numbers for each row. */
export function wayOf({ pe, pn, ownE, ownN, vesselE, vesselN }: RelativeStart, frames: Float64Array): Float64Array {
  const way = new Float64Array((2 * frames.length) / FRAME);
  for (let at = 0, to = 0; at < frames.length; at += FRAME) {
    const t = frames[at] as number;
    const ahead = frames[at + 1] as number;
    const aside = frames[at + 2] as number;
    const sin = frames[at + 3] as number;
    const cos = frames[at + 4] as number;
    const e = pe + ownE * t - vesselE * ahead - vesselN * aside;
    const n = pn + ownN * t - vesselN * ahead + vesselE * aside;
    way[to++] = e * sin + n * cos;
    way[to++] = e * cos - n * sin;
  }
  return way;
}

/** The fraction of the way at which it first enters the region grown outward by the margin; -1 if it does not. */
export function entryOf(way: Float64Array, region: ConvexRegion, marginM = 0): number {
  const steps = way.length / 2 - 1;
  for (let k = 0; k < steps; k++) {
    const at = 2 * k;
    const [ax, ay] = [way[at] as number, way[at + 1] as number];
    const fraction = enterFrac(region, ax, ay, way[at + 2] as number, way[at + 3] as number, marginM);
    if (fraction >= 0) return (k + fraction) / steps;
  }
  return -1;
}

export interface PlaneCircle {
  readonly cx: number;
  readonly cy: number;
  readonly radius: number;
}

/** Pieces of a way that is looked at as a whole. */
const PIECES = 8;

/** Whether the whole way keeps so far from a circle, and further by `growth` metres for each second that it takes. */
export function staysClear(
  { pe, pn, ownE, ownN, vesselE, vesselN }: RelativeStart,
  turn: Turn,
  seconds: number,
  { cx, cy, radius }: PlaneCircle,
  distanceM: number,
  growth = 0,
): boolean {
  const { heading, w } = turn;
  const isStraight = Math.abs(w) < STRAIGHT;
  const pieces = Math.max(PIECES, stepsFor(turn, seconds));
  let sin = Math.sin(heading);
  let cos = Math.cos(heading);
  let fromX = pe * sin + pn * cos - cx;
  let fromY = pe * cos - pn * sin - cy;
  for (let k = 1; k <= pieces; k++) {
    const t = (seconds * k) / pieces;
    let ahead = t;
    let aside = 0;
    if (!isStraight) {
      ahead = Math.sin(w * t) / w;
      aside = (1 - Math.cos(w * t)) / w;
      sin = Math.sin(heading + w * t);
      cos = Math.cos(heading + w * t);
    }
    const e = pe + ownE * t - vesselE * ahead - vesselN * aside;
    const n = pn + ownN * t - vesselN * ahead + vesselE * aside;
    const x = e * sin + n * cos - cx;
    const y = e * cos - n * sin - cy;
    const within = radius + distanceM + growth * t;
    if (!passesBy(fromX, fromY, x, y, within)) return false;
    fromX = x;
    fromY = y;
  }
  return true;
}

/** Whether a straight piece keeps further than that from the origin. */
export function passesBy(ax: number, ay: number, bx: number, by: number, withinM: number): boolean {
  const dx = bx - ax;
  const dy = by - ay;
  const length2 = dx * dx + dy * dy;
  const along = -(ax * dx + ay * dy);
  const within2 = withinM * withinM;
  // The nearest point is the start, the end, or one between them.
  if (along <= 0) return ax * ax + ay * ay > within2;
  if (along >= length2) return bx * bx + by * by > within2;
  return ax * ax + ay * ay - (along * along) / length2 > within2;
}
