// One vessel as shown, one picture of many, and how often vessels report.
import type { AisDimensions, AisMessage, AisPosition } from "../../nmea/aisRecord.ts";
import { FRESHNESS_MS } from "../../time/freshness.ts";

/** A target whose position is this old is gone. */
export const AIS_GONE_S = 600;
/** Reports this close in time count as simultaneous. */
export const AIS_SOURCE_TIE_S = 5;
/** The most targets held, identities held and targets shown. */
export const AIS_MAX_TARGETS = 512;
/** How long a vessel's static identity counts, and a confirmed identity of the own boat. */
export const AIS_IDENTITY_MAX_AGE_MS = FRESHNESS_MS.aisStatic;
/** The least speed at which a vessel counts as on a course. */
export const COG_MIN_KN = 0.5;

/** The least time that a motion field stands without being reported again. */
const AIS_STALE_MIN_S = FRESHNESS_MS.ais / 1000;
/** Navigational status at anchor, and moored. */
const AIS_STATIONARY_STATUS: readonly unknown[] = [1, 5];

/** What a vessel says of itself; null while it has not said it. */
export interface AisIdentity {
  readonly name: string | null;
  readonly callsign: string | null;
  readonly type: number | null;
  readonly dim: AisDimensions | null;
}

export interface AisStaticRecord extends AisIdentity {
  readonly mmsi: number;
  /** The report that gave it, GPS ms; minus infinity when not known. */
  readonly time: number;
}

/** In the motion fields null means "reported as not available", absent means "not held". */
export interface AisTarget extends AisIdentity, Pick<AisPosition, "lat" | "lon" | "cls" | "accurate" | MotionField> {
  readonly mmsi: number;
  /** The observation of the position, seconds. */
  readonly t: number;
  /** A receiver on the boat or on a crew member's, or the internet feed of shared receivers. */
  readonly source: "local" | "crowd";
  /** The same instant as `t`, ms. */
  readonly observedAt?: number;
  readonly uncertaintyMs?: number;
  /** The report that gave the identity, GPS ms. */
  readonly staticAt?: number;
  /** The crew member through whom the target came. */
  readonly via?: string;
}

export const MOTION_FIELDS = ["sog", "cog", "hdg", "rot", "status"] as const;
export type MotionField = (typeof MOTION_FIELDS)[number];

/** An MMSI of the own boat's transponder, which is never shown as a target. */
export interface AisOwnIdentity {
  readonly mmsi: number;
  /** Its last report, GPS ms. */
  readonly time: number;
  readonly uncertaintyMs: number;
}

/** GPS time at the instant `at` of the reader's own time base, ms. */
export interface AisClock {
  readonly gpsTime: number;
  readonly at: number;
  readonly uncertaintyMs: number;
}

export interface AisSnapshot {
  readonly clock?: AisClock;
  /** The picture's time, seconds. */
  readonly now: number;
  /** That instant in the reader's time base, ms. */
  readonly receivedAt: number;
  /** In the order in which they are shown. */
  readonly targets: readonly AisTarget[];
  readonly own: readonly AisOwnIdentity[];
}

export interface AisObservation {
  readonly message: AisMessage;
  /** When the report was made, GPS ms. */
  readonly time: number;
  readonly uncertaintyMs?: number;
}

type Reporting = Pick<AisTarget, "cls" | "sog" | "status">;

/** How often a vessel of that class and speed reports its position, seconds. */
export function aisIntervalS({ cls, sog, status }: Reporting): number {
  if (cls === "A") {
    if (typeof sog !== "number") return AIS_STATIONARY_STATUS.includes(status) ? 180 : 10;
    if (sog < 3) return 180;
    if (sog <= 14) return 10;
    return sog <= 23 ? 6 : 2;
  }
  return cls === "B" && (typeof sog !== "number" || sog > 2) ? 30 : 180;
}

/** How long a motion field stands without being reported again, seconds. */
export function aisStaleS(target: Reporting): number {
  return Math.max(AIS_STALE_MIN_S, 3 * aisIntervalS(target));
}
