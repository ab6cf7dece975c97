// What one step tells the aboard rule, and what it counts as near and as away.
import { distanceM, type LatLon } from "../../geo.ts";
import type { SteppedSpot } from "./crewAboard.ts";
import type { Ground } from "./groundAround.ts";

/** This device, and the boat's instrument GPS, among the ids of crew devices. */
export const SELF = "self";
export const BOAT_GPS = "boat-gps";

/** A position with its accuracy in metres, where it has one. */
export interface HeardPlace extends LatLon {
  readonly acc?: number | null;
}

export interface OwnPlace extends LatLon {
  readonly acc: number;
  /** When it was observed, wall ms. */
  readonly time: number;
}

/** Something other than this device that may be the boat. */
export interface PositionSourceFix extends HeardPlace {
  readonly id: string;
  readonly time: number;
  /** It has published a verdict of its own. */
  readonly judged?: boolean;
}

export interface AnchorPlace extends LatLon {
  readonly radiusM: number;
  /** The source that the drag judge watches. */
  readonly judges: string;
}

export interface AboardStep {
  /** Wall ms. */
  readonly t: number;
  /** Only while fresh. */
  readonly own: OwnPlace | null;
  /** The boat's length, metres. */
  readonly loa: number;
  /** This device hears its own link to the boat's instruments. */
  readonly instruments: boolean;
  readonly anchor: AnchorPlace | null;
  /** What the disc of that radius about a point meets; null where nobody knows. */
  readonly ground: (lat: number, lon: number, marginM: number) => Ground | null;
  /** Whether it meets land of which only a coarse outline is known. */
  readonly coarse: (lat: number, lon: number, marginM: number) => boolean;
  /** The boat's instrument GPS first, then each crew device with a live fix that is not ashore. */
  readonly others: readonly PositionSourceFix[];
  /** The crew devices ashore, with the boat's place when they left her. */
  readonly steppedOff: readonly { readonly id: string; readonly spot: SteppedSpot | null }[];
}

export const SLOP_M = 10;
const UNKNOWN_ACC_M = 10;

export const accuracyOf = (place: HeardPlace): number => place.acc ?? UNKNOWN_ACC_M;

/** What the disc of a position's own error, widened by a margin, meets. */
export function groundUnder(step: AboardStep, place: HeardPlace, marginM: number): Ground | null {
  return step.ground(place.lat, place.lon, accuracyOf(place) + marginM);
}

const jointErrorM = (a: HeardPlace, b: HeardPlace) => Math.hypot(accuracyOf(a), accuracyOf(b));

export function atBoatSpot(a: HeardPlace, b: HeardPlace, loaM: number): boolean {
  return distanceM(a, b) <= loaM + jointErrorM(a, b) + SLOP_M;
}

export function clearlyAwayFromBoat(a: HeardPlace, b: HeardPlace, loaM: number): boolean {
  return distanceM(a, b) > loaM + 2 * jointErrorM(a, b) + 2 * SLOP_M;
}
