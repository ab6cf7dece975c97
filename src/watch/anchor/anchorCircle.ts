// The anchor circle: which radius it may have, and how far from its centre the boat is judged to be.

import { distanceM, type LatLon } from "../../geo.ts";
import { isFiniteNumber, isPositiveNumber } from "../../numbers.ts";
import { paramMax } from "../../settings/boatParams.ts";

/** The longest rode, on the longest boat, with the widest margin. */
export const MAX_ANCHOR_RADIUS_M = paramMax("maxRode") + paramMax("loa") + paramMax("swingBuffer");

/** The radius in half metres below 10 m and in whole ones above; nothing when no circle may have it. */
export function radiusMeters(radius: unknown): number | undefined {
  if (!isFiniteNumber(radius)) return undefined;
  const metres = radius < 10 ? Math.round(radius * 2) / 2 : Math.round(radius);
  return metres >= 1 && metres <= MAX_ANCHOR_RADIUS_M ? metres : undefined;
}

export interface JudgedPoint extends LatLon {
  /** The point to judge lies this far away, metres, on a bearing that nobody can tell. */
  readonly withinM?: number;
}

/** How far the point is from the centre, or the least that it can be. */
export function judgedDistanceM(centre: LatLon, point: JudgedPoint): number {
  const distance = distanceM(centre, point);
  return isPositiveNumber(point.withinM) ? Math.abs(distance - point.withinM) : distance;
}

/** Whether two places of the anchor or its circle are one: nobody moves them by so little. */
export const isSamePlace = (a: LatLon, b: LatLon): boolean => distanceM(a, b) <= 0.01;

/**
 * How much further the boat may go before a held drag alarm sounds again: half a radius, and up to a whole one by a GPS
 * that may be off by as much.
 */
export function dragHoldMargin(radius: number, accuracyM: number | null = null): number {
  return Math.max(radius / 2, Math.min(radius, accuracyM ?? 0));
}

/**
 * Nearer than this a boat surely lies in her circle: at its edge the GPS alone takes her in and out. By one that may be
 * off by more than the circle nobody can tell.
 */
export function wellInsideM(radius: number, accuracyM: number | null): number {
  return radius - Math.max(Math.min(5, radius / 2), accuracyM ?? 0);
}
