// The water level that the chart's depths are drawn with, and its calibration by a measured depth.
import { tideLevels, waterElev } from "../../../src/compute/tideDatum.ts";
import { t } from "../../../src/i18n/index.ts";
import { round } from "../../../src/numbers.ts";
import { type BoatParams, keelDraftM, PARAM_META } from "../../../src/settings/boatParams.ts";
import type { ContourPrefs, PagePrefs } from "../../../src/settings/pagePrefs.ts";
import { shallowWaterM } from "../../../src/settings/shallowWater.ts";
import type { TideState } from "../../../src/tide/tideModel.ts";
import { fmtLen } from "../../../src/units.ts";
import type { ChartWater } from "../map/chartStyle.ts";
import type { ShownBoat } from "./shownBoat.ts";

const CONTOURS_M = 5;

export function chartWaterOf(params: BoatParams, prefs: PagePrefs, tide: TideState, at: number | null): ChartWater {
  const levels = tideLevels(tide);
  return {
    shiftM: waterElev(levels.now, levels, params.waterLevel),
    shallowM: shallowWaterM(params, prefs),
    draftM: keelDraftM(params),
    contours: { intervalM: prefs.contourInterval ?? CONTOURS_M, maxM: prefs.contourMaxDepth ?? 0 },
    lines: contoursOf(prefs.traditionalContours),
    charted: contoursOf(prefs.standardCharted),
    tide: { state: tide.state === "unknown" ? tide.why : tide.state, at },
    cd: { m: levels.now + params.waterLevel, datum: levels.datum },
  };
}

/** No step between them, no lines. */
const contoursOf = ({ on, interval, deepest }: ContourPrefs) => ({ intervalM: on ? interval : 0, maxM: deepest });

export type Calibration = { readonly waterLevel: number } | { readonly problem: string };

const RANGE = PARAM_META.find(({ key }) => key === "waterLevel");

/**
 * The chart depth correction with which the charted depth at the boat becomes the measured one. While she is not heard,
 * the depth is that of the last known spot, and says nothing of the water that was measured.
 */
export function calibrateWaterLevel(
  measuredM: number,
  { isHeard, depth: atBoat }: Pick<ShownBoat, "isHeard" | "depth">,
  { waterLevel }: Pick<BoatParams, "waterLevel">,
): Calibration {
  if (!isHeard || !atBoat?.known || !atBoat.water) return { problem: t("chart.calibrate.noDepth") };
  const level = waterLevel + measuredM - atBoat.currentDepth;
  const { min = 0, max = 0 } = RANGE ?? {};
  if (level >= min && level <= max) return { waterLevel: round(level, 2) };
  return { problem: t("chart.calibrate.outOfRange", { offset: fmtLen(Math.abs(level)), max: fmtLen(max, 0) }) };
}
