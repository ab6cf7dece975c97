// How deep it is at a spot of the chart: by the picture on the screen, and by the official chart that lies there.
import { FREE_MIN, LOADING, SENTINEL, UNKNOWN } from "../../../src/chart/field/fieldCodes.ts";
import { keelWithinSigma } from "../../../src/compute/anchoring/cellVerdict.ts";
import type { LowConfidenceAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { onDatum, tideLevels, waterElev } from "../../../src/compute/tideDatum.ts";
import type { OfficialSpot } from "../../../src/data/charts/officialSpot.ts";
import type { TideState } from "../../../src/tide/tideModel.ts";
import type { SpotStatus, UncertainDepth } from "../../model/spot/spotStatus.ts";
import type { FieldDepth } from "../depth/depthLayer.ts";

/** The water at the spot. */
export interface SpotWater {
  readonly tide: TideState;
  /** The user's correction of charted depths, metres. */
  readonly correctionM: number;
}

const toCm = (metres: number): number => Math.round(100 * metres);

/** Depths of official charts count from a datum. A picture painted before the tide was known has them in the wrong place. */
const isWithoutDatum = ({ source, style }: FieldDepth, tide: TideState): boolean =>
  source !== undefined && style.datum === undefined && tide.state === "known";

/** The picture is painted with the tide of the view's middle: its depth is told anew with that of the spot. Null: still read. */
export function frameSpotDepth(sample: FieldDepth | null, { tide, correctionM }: SpotWater): SpotStatus | null {
  if (!sample) return null;
  if (tide.state === "unknown") return { kind: tide.why === "failed" ? "tide-failed" : "tide-pending" };
  const { cm, pending, failed, source, style } = sample;
  if (cm === UNKNOWN || cm === LOADING) {
    if (pending > 0) return null;
    return { kind: failed || cm === LOADING ? "not-loaded" : "no-data" };
  }
  if (cm < SENTINEL) return { kind: "no-chart", isCharted: true };
  // Open water that nobody surveyed carries a mark, not a depth.
  if (cm >= FREE_MIN) return { kind: "no-data" };
  if (isWithoutDatum(sample, tide)) return null;
  const levels = tideLevels(tide);
  const depthCm = cm - toCm(style.shiftM) + toCm(waterElev(levels.now, levels, correctionM));
  if (depthCm <= 0) return { kind: "land" };
  return { kind: "depth", depthM: depthCm / 100, hasTide: tide.state === "known", ...(source && { source }) };
}

/** The depth that charts and surveys together give, above their datum. */
export type SpotSurface = NonNullable<LowConfidenceAnswer["surface"]>;

/** The same out of the picture, until it is known better. */
export function frameSurface(sample: FieldDepth | null, { tide, correctionM }: SpotWater): SpotSurface | null {
  if (!sample || sample.cm < SENTINEL || sample.cm >= FREE_MIN || isWithoutDatum(sample, tide)) return null;
  const levels = tideLevels(tide);
  return { depthCD: sample.cm / 100 - sample.style.shiftM + waterElev(0, levels, correctionM), z0: levels.z0 };
}

/** What else is known of the depth there. */
interface SurfaceFacts {
  readonly surface: SpotSurface | null;
  /** A survey measured it. */
  readonly isSurveyed: boolean;
}

export function officialSpotDepth(
  spot: OfficialSpot,
  { tide, correctionM }: SpotWater,
  { surface, isSurveyed }: SurfaceFacts,
): SpotStatus {
  const isTidal = spot.nonTidal === null && spot.otherDatum === null;
  const hasLevel = isTidal && tide.state === "known" && tide.datum === spot.region.soundingDatum;
  const levelM = hasLevel ? tide.now + correctionM : null;
  // The surface has the correction in it.
  const nowM = surface && hasLevel ? onDatum(tideLevels(tide), surface.z0).now : 0;
  const surfaceM = surface && surface.depthCD + nowM;
  return { kind: "charted", spot, levelM, isSurveyed, shownM: shownDepth(spot, levelM ?? 0, surfaceM, isSurveyed) };
}

/** A surface between two charted depths is no better known than they are; a surveyed one is. */
function shownDepth(
  { what, otherDatum }: OfficialSpot,
  levelM: number,
  surfaceM: number | null,
  isSurveyed: boolean,
): number | null {
  if (surfaceM === null || otherDatum !== null) return null;
  if (isSurveyed) return what.kind === "area" || what.kind === "dredged" ? surfaceM : null;
  if (what.kind !== "area") return null;
  return Math.max(what.d1 + levelM, Math.min(surfaceM, (what.d2 ?? Number.POSITIVE_INFINITY) + levelM));
}

/** Whether the keel may touch at low water within what the depth is uncertain by; null where it clears the bottom. */
export function uncertainDepth(
  { sigma, surface }: Pick<LowConfidenceAnswer, "sigma" | "surface">,
  tide: TideState,
  keelM: number,
): UncertainDepth | null {
  if (sigma === undefined || !surface) return null;
  const { low } = onDatum(tideLevels(tide), surface.z0);
  return keelWithinSigma(surface.depthCD, sigma, keelM - low) ? { sigma, draft: keelM } : null;
}
