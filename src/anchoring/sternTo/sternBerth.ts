// Where a boat is on her way back to a quay, and the watch over her once she is tied up.
import { DEG, type LatLon, offsetMetres, signedDeg, wrapLon } from "../../geo.ts";
import { inQuayFrame, quayFrame, type SternToGhost, type SternToPlan, sternToGhost } from "./quayFrame.ts";

/** A bow that points further towards the quay comes first. */
const BOW_FIRST_DEG = 100;
/** Tied up she moves by her lines: beyond that and what positions err by, something has given way. */
const LEAST_RADIUS_M = 10;

export interface BerthPosition extends LatLon {
  /** How far aft of the bow it was taken. */
  readonly fromBowM: number;
  readonly headingDeg: number | null;
}

/** The bow of a boat; as she will lie while nobody knows her heading. */
export function bowOf({ fromBowM, headingDeg, ...fix }: BerthPosition, plannedDeg: number): LatLon {
  const heading = (headingDeg ?? plannedDeg) * DEG;
  const { lat, lon } = offsetMetres(fix, Math.sin(heading) * fromBowM, Math.cos(heading) * fromBowM);
  return { lat, lon: wrapLon(lon) };
}

export function offLineM({ line, boatSide }: Pick<SternToPlan, "line" | "boatSide">, point: LatLon): number {
  return inQuayFrame(quayFrame(line, boatSide), point).off;
}

/** Of a bow so far off the line. */
export function sternOffLineM(bowM: number, loaM: number, headingDeg: number | null, plannedDeg: number): number {
  return bowM - loaM * Math.cos(signedDeg((headingDeg ?? plannedDeg) - plannedDeg) * DEG);
}

export const isBowFirst = (headingDeg: number | null, plannedDeg: number): boolean =>
  headingDeg !== null && Math.abs(signedDeg(headingDeg - plannedDeg)) > BOW_FIRST_DEG;

export interface Berth {
  readonly centre: LatLon;
  readonly radiusM: number;
  readonly ghost: SternToGhost;
}

/**
 * @param boat where she lies along the quay
 * @param judged the position that the alarm goes by: it may stray from here by her lines and its own error
 */
export function berthOf(
  plan: SternToPlan,
  boat: LatLon,
  judged: LatLon & { readonly accuracy: number | null },
  swingBufferM: number,
): Berth {
  const { along } = inQuayFrame(quayFrame(plan.line, plan.boatSide), boat);
  const { lat, lon, accuracy } = judged;
  const radiusM = Math.max(LEAST_RADIUS_M, Math.ceil(swingBufferM + (accuracy ?? swingBufferM)));
  return { centre: { lat, lon }, radiusM, ghost: sternToGhost(plan, along) };
}
