// Which charted hazards can touch this boat.
import { alarmKeel } from "../compute/depthAlarmSettings.ts";
import type { ChartedHazard } from "../data/features/chartedHazards.ts";
import { isFiniteNumber } from "../numbers.ts";

export interface HazardBoat {
  /** Metres. */
  readonly draft: number;
  /** Water that the alarm wants under the keel, metres. */
  readonly alarmUkc: number;
  readonly groundAlarmSec: number;
  /** The tide's height above `tideDatum`. */
  readonly tideNowM: number | null;
  readonly tideDatum: string | null;
  readonly halfBeamM: number;
}

/** Categories of what lies at the surface or about it. */
export const ROCK_AT_SURFACE: ReadonlySet<string> = new Set(["part-submerged", "dry", "covers", "awash", "floods"]);

export const categoryOf = ({ cat = "" }: ChartedHazard): string => cat.toLowerCase();

const always = () => true;
const atSurface = (cat: string) => ROCK_AT_SURFACE.has(cat);
const isolated = (cat: string) => cat === "isolated_danger";

const ALWAYS_INCLUDED: ReadonlyMap<string, (cat: string) => boolean> = new Map([
  ["buoy", isolated],
  ["beacon", isolated],
  ["isolated_danger", isolated],
  ["wreck", (cat) => cat === "dangerous" || cat.includes("hull") || cat.includes("mast")],
  ["rock", atSurface],
  ["obstruction", (cat) => cat === "foul" || cat === "dangerous"],
  ["platform", always],
  ["hulk", always],
  ["fishing_facility", always],
  ["marine_farm", atSurface],
  ["submerged_structure", atSurface],
]);

/** Whether it is a danger whatever its depth. */
export function isAlwaysIncludedDanger(hazard: ChartedHazard): boolean {
  return ALWAYS_INCLUDED.get(hazard.kind)?.(categoryOf(hazard)) ?? false;
}

export function hazardMattersForBoat(hazard: ChartedHazard, boat: HazardBoat): boolean {
  const { depth } = hazard;
  if (!isFiniteNumber(depth) || isAlwaysIncludedDanger(hazard)) return true;
  return depth + tideOver(hazard, boat) <= alarmKeel(boat);
}

/** None where the tide counts from another datum than the charted depth. */
function tideOver({ datum }: ChartedHazard, { tideNowM, tideDatum }: HazardBoat): number {
  const differ = datum && tideDatum && datum !== tideDatum;
  return isFiniteNumber(tideNowM) && !differ ? tideNowM : 0;
}
