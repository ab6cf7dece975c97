// What this device can publish of the boat now, and what the page asked it to publish.
import type { LatLon } from "../../../geo.ts";
import { isRecord, listOf } from "../../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../../numbers.ts";
import type { BoatGpsFix } from "../../../position/boatGpsFix.ts";
import type { OwnFix } from "../../../position/boatPosition.ts";

/** A device with a dark screen hears the boat's GPS from the crew only every 25 seconds while she lies still. */
export const BOAT_GPS_FRESH_MS = 30_000;
const OWN_FIX_FRESH_MS = 60_000;

/** For whom the boat is published. The page tells it, and the core keeps it. */
export interface PublishSpec {
  readonly vessel: string;
  readonly account: string;
  readonly crewId: string | null;
  /** Wall ms at which the boat's track began. */
  readonly start: number | null;
  /** The page shows the boat to somebody: positions are wanted often. */
  readonly viewed: boolean;
}

/** Longitude, latitude and wall ms. */
export type TrailPoint = readonly [lon: number, lat: number, timeMs: number];

/** `track`: the boat's whole trail, when the page has a new one. */
export interface PublishCommand {
  readonly type: "boat.publish";
  readonly spec: PublishSpec | null;
  readonly track?: readonly TrailPoint[];
}

export interface PublishFix extends LatLon {
  /** Wall ms. */
  readonly time: number;
  readonly heading: number | null;
  readonly speed: number | null;
}

export type PublishPlan =
  { readonly act: "publish"; readonly tier: 1 | 2; readonly fix: PublishFix } | { readonly act: "release" | "idle" };

export interface PlanFacts {
  readonly tracking: boolean;
  readonly ashore: boolean;
  readonly tagged: boolean | null;
  readonly own: OwnFix | null;
  /** As it was last heard. */
  readonly boatGps: BoatGpsFix | null;
}

export function parseSpec(value: unknown): PublishSpec | null {
  if (!isRecord(value)) return null;
  const { vessel, account, crewId, start, viewed } = value;
  if (typeof vessel !== "string" || vessel === "" || typeof account !== "string") return null;
  return {
    ...{ vessel, account, viewed: viewed === true },
    crewId: typeof crewId === "string" ? crewId : null,
    start: finiteOrNull(start),
  };
}

const isTrailPoint = (value: unknown): value is TrailPoint =>
  Array.isArray(value) && value.length === 3 && value.every(isFiniteNumber);

export const parseTrack = (value: unknown): readonly TrailPoint[] | null =>
  Array.isArray(value) ? listOf(value).filter(isTrailPoint) : null;

export function publishPlan(facts: PlanFacts, spec: PublishSpec | null, t: number): PublishPlan {
  const { tracking, ashore, tagged, own, boatGps } = facts;
  if (!tracking || spec === null) return { act: "release" };
  const boat = usable(boatGps, t, BOAT_GPS_FRESH_MS);
  if (boat) return { act: "publish", tier: 2, fix: boat };
  const device = tagged === true ? usable(own, t, OWN_FIX_FRESH_MS) : null;
  if (device) return { act: "publish", tier: 1, fix: device };
  return { act: ashore ? "release" : "idle" };
}

interface AnyFix extends LatLon {
  readonly time: number;
  readonly heading?: number | null | undefined;
  readonly speed?: number | null | undefined;
}

function usable(fix: AnyFix | null, t: number, limitMs: number): PublishFix | null {
  if (!fix) return null;
  const { lat, lon, time } = fix;
  if (![lat, lon, time].every(Number.isFinite) || Math.abs(lat) > 90 || t - time > limitMs) return null;
  return { lat, lon, time, heading: finiteOrNull(fix.heading), speed: finiteOrNull(fix.speed) };
}
