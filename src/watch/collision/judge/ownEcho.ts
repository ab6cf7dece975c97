// Whether a vessel is the own boat's transponder, heard by a second receiver aboard: she stays where the boat is, and goes
// as the boat goes.
import type { AisTarget } from "../../../data/ais/aisTarget.ts";
import { metresFrom } from "../../../geo.ts";
import type { OwnState } from "./collisionAssessment.ts";
import { reportNoise } from "./motionNoise.ts";
import type { TargetTrack } from "./vesselTrack.ts";

/** So many reports under way tell her from a boat that keeps company for a while. */
const REPORTS = 10;
/** So many standard deviations count as the same place and the same velocity. */
const SIGMAS = 3;

/** `reports` in a row were such as the own boat would send; from `REPORTS` on she is taken for it. */
export const isOwnEcho = (reports: number): boolean => reports >= REPORTS;

/** The count after one more report. `track`: predicted to now. Once taken for the own boat, only her distance tells otherwise. */
export function echoReports(reports: number, track: TargetTrack, report: AisTarget, own: OwnState): number {
  const placeM = own.loaM + SIGMAS * Math.hypot(own.posSigmaM, reportNoise(report).pos);
  if (Math.hypot(...metresFrom(track, own)) > placeM) return 0;
  if (isOwnEcho(reports) || !own.underWay) return reports;
  const { P, ve, vn } = track;
  const spreadMps = Math.sqrt((P[10] as number) + (P[15] as number) + 2 * own.velSigmaMps ** 2);
  return Math.hypot(ve - own.ve, vn - own.vn) <= SIGMAS * spreadMps ? reports + 1 : 0;
}
