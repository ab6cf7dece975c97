// The water about a vessel that the own boat must keep out of, in that vessel's frame: x forward, y to starboard.

import type { AisTarget } from "../../../data/ais/aisTarget.ts";
import { KNOT_MPS } from "../../../units.ts";
import {
  type ConvexRegion,
  clearanceWithin,
  convexHull,
  convexSum,
  type Points,
  reachFrom,
  regionOfHull,
} from "./convexRegion.ts";
import { hullOf, ownHull, ringPoints, shipDomain, stoppingReachM } from "./vesselHull.ts";
import { isTowing, kindOf } from "./vesselKind.ts";

/** Beyond a vessel's own length, so much room is wanted before she comes close. */
export const ALERT_ROOM_M = 100;
/** Of the hull's length, about a small craft. */
const SMALL_CRAFT_RING = 0.25;
const PUSH_M = 100;
const TOW_M = 200;
const TOW_LONG_M = 400;
/** Corners of the polygons that stand for rounded shapes. */
const ROUND = 24;
const RING = 8;

/** Each for the centre of the own hull, relative to the vessel's reported position. */
export interface DangerRegions {
  /** The own hull touches the vessel's domain. */
  readonly region: ConvexRegion;
  /** The two hulls touch. */
  readonly hulls: ConvexRegion;
  /** The region, and the room about the vessel in which she is worth an alert. */
  readonly room: ConvexRegion;
}

type Shaped = Pick<AisTarget, "status" | "type" | "cls" | "dim">;

/** What of the regions is told by the vessel alone. */
export interface DangerShape {
  readonly hull: Points;
  /** The hull and the room that the vessel needs: a convex polygon. */
  readonly shape: Points;
  /** The middle of the hull. */
  readonly hx: number;
  readonly hy: number;
  /** Of the alert room about it. */
  readonly roomM: number;
}

export function dangerShape(target: Shaped, speedMps: number): DangerShape {
  const [a, b, c, d] = hullOf(target);
  const length = a + b;
  const hull = Float64Array.of(a, -c, a, d, -b, d, -b, -c);
  const [hx, hy] = [(a - b) / 2, (d - c) / 2];
  const shape =
    kindOf(target) === "small"
      ? convexSum(hull, ringPoints(RING, length * SMALL_CRAFT_RING))
      : shipShape(target, speedMps, hull, length, hx, hy);
  return { hull, shape, hx, hy, roomM: length + ALERT_ROOM_M };
}

/** `own`: the own hull in the vessel's frame. */
export function regionsAbout({ hull, shape, hx, hy, roomM }: DangerShape, own: Points): DangerRegions {
  const danger = convexSum(shape, own);
  const region = regionOfHull(danger);
  return { region, hulls: regionOfHull(convexSum(hull, own)), room: roomAbout(region, danger, hx, hy, roomM) };
}

export function dangerRegion(
  target: Shaped,
  speedMps: number,
  ownLengthM: number,
  ownBeamM: number,
  ownRelDeg: number | null,
): DangerRegions {
  return regionsAbout(dangerShape(target, speedMps), ownHull(ownLengthM, ownBeamM, ownRelDeg));
}

/** Mostly one of the two holds the other: a small craft's room her danger, a ship's domain the room. */
function roomAbout(region: ConvexRegion, danger: Points, hx: number, hy: number, roomM: number): ConvexRegion {
  const disc = ringPoints(ROUND, roomM, hx, hy);
  if (reachFrom(danger, hx, hy) <= roomM) return regionOfHull(disc);
  if (clearanceWithin(region, hx, hy) >= roomM / Math.cos(Math.PI / ROUND)) return region;
  return regionOfHull(convexHull(joined(danger, disc)));
}

function joined(a: Points, b: Points): Points {
  const all = new Float64Array(a.length + b.length);
  all.set(a);
  all.set(b, a.length);
  return all;
}

/** Four quarters of ellipses, and the hull where it sticks out of them. */
function shipShape(target: Shaped, speedMps: number, hull: Points, length: number, hx: number, hy: number): Points {
  const { stbd, port, ...along } = shipDomain(length, speedMps / KNOT_MPS);
  const { fore, aft } = kindOf(target) === "restricted" ? restricted(target, along, speedMps) : along;
  const points = ringPoints(ROUND, 1);
  for (let i = 0; i < points.length; i += 2) {
    const x = points[i] as number;
    const y = points[i + 1] as number;
    points[i] = hx + x * (x >= 0 ? fore : aft);
    points[i + 1] = hy + y * (y >= 0 ? stbd : port);
  }
  // The hull is a rectangle about the middle: where the shorter radii hold a corner, all of them do.
  const [dx, dy] = [(hull[0] as number) - hx, (hull[3] as number) - hy];
  const isHeld = (dx / Math.min(fore, aft)) ** 2 + (dy / Math.min(stbd, port)) ** 2 <= 1;
  return isHeld ? points : convexHull(joined(points, hull));
}

/** She cannot turn away: room to stop, and for what she pushes or tows. */
function restricted(
  { status, type }: Shaped,
  { fore, aft }: { readonly fore: number; readonly aft: number },
  speedMps: number,
): { fore: number; aft: number } {
  const tow = type === 32 ? TOW_LONG_M : status === 11 || isTowing(type) ? TOW_M : 0;
  return { fore: fore + stoppingReachM(speedMps) + (status === 12 ? PUSH_M : 0), aft: aft + tow };
}
