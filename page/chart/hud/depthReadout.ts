// The depth under the boat as the readout shows it: off the chart, or from the echo sounder.
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { sounderWaterDepthM } from "../../../src/compute/sounderAlarm.ts";
import { ENC_LABEL, SURVEY_LABEL } from "../../../src/data/bathymetry/registryRow.ts";
import { fixed, type MessageKey, t } from "../../../src/i18n/index.ts";
import type { DepthReading } from "../../../src/nmea/reading.ts";
import { isPositiveNumber } from "../../../src/numbers.ts";
import { type BoatParams, keelDraftM } from "../../../src/settings/boatParams.ts";
import { FRESHNESS_MS, observationFresh } from "../../../src/time/freshness.ts";
import { FM_WHOLE_FT, FT_PER_FM, LABEL, M_PER_FT, toSide, units } from "../../../src/units.ts";

/** What a probe came to, or why there is no depth. */
export type DepthWord =
  "ok" | "land" | "nodata" | "nochart" | "tide-pending" | "tide-failed" | "loading" | "outside" | "noposition";

export interface DepthRecord {
  readonly value: string;
  readonly unit: string;
  /** Stands under the figure: where it comes from, or why there is none. */
  readonly source: string;
  readonly isWhy: boolean;
  readonly title: string;
}

export const NO_FIGURE = "—";

const WHY = {
  land: "chart.hud.land",
  nodata: "chart.hud.noData",
  nochart: "chart.hud.noChart",
  "tide-pending": "chart.hud.loadingTide",
  "tide-failed": "chart.hud.tideUnavailable",
  loading: "chart.hud.loadingChart",
  outside: "chart.hud.outside",
  noposition: "chart.hud.noPosition",
} as const satisfies Readonly<Record<Exclude<DepthWord, "ok">, MessageKey>>;

export function depthStateOf(answer: ProbeAnswer): DepthWord {
  const { noChart, tideStatus, inGrid, known, water, currentDepth, winState } = answer;
  if (noChart) return "nochart";
  if (tideStatus === "pending" || tideStatus === "failed") return `tide-${tideStatus}`;
  if (winState) return winState === "loading" ? "loading" : "nodata";
  if (!inGrid) return "outside";
  if (!known) return "nodata";
  return water && currentDepth > 0 ? "ok" : "land";
}

/** To the shoal side. In fathoms the feet beyond them stand behind the unit. */
export function depthFigure(metres: number): Pick<DepthRecord, "value" | "unit"> {
  const { length } = units();
  if (length === "m") return { value: fixed(toSide(metres, 0.1), 1), unit: LABEL.m };
  const feet = toSide(metres / M_PER_FT, 1);
  if (length === "ft") return { value: String(feet), unit: LABEL.ft };
  const fathoms = String(Math.floor(feet / FT_PER_FM));
  return { value: fathoms, unit: feet >= FM_WHOLE_FT ? LABEL.fm : `${LABEL.fm} ${feet % FT_PER_FM}` };
}

/** The widest that the readout is laid out for: it keeps its place whatever is read. */
export const widestDepth = (): string => (units().length === "fm" ? "19 fm 5" : "150.5");

/** The chart data name these by codes that few sailors know. */
const SOURCES = new Map([
  [ENC_LABEL, "data.depthSource.chart"],
  [SURVEY_LABEL, "data.depthSource.survey"],
] as const);

/** Null: the source goes by its own name. */
export function sourceWords(label: string): string | null {
  const key = SOURCES.get(label as typeof ENC_LABEL);
  return key ? t(key) : null;
}

/** Depths read from so coarse a chart say little about the place. */
const COARSE_M = 60;

/** `isAtLastSpot`: nobody tells where the boat is now, and the depth is that of her last known place. */
export function chartDepth(answer: ProbeAnswer | null, isAtLastSpot = false): DepthRecord {
  const state = answer ? depthStateOf(answer) : "noposition";
  const { warning, uncertain, depthSource, nativeResM = 0 } = answer ?? {};
  if (!answer || state !== "ok") {
    const source = t(state === "ok" ? "chart.hud.noData" : WHY[state]);
    return { value: NO_FIGURE, unit: depthFigure(0).unit, source, isWhy: true, title: warning ?? "" };
  }
  const note = warning
    ? t("chart.hud.dataIncomplete")
    : uncertain
      ? `± ${depthFigure(uncertain.sigma).value}`
      : nativeResM > COARSE_M
        ? t("chart.hud.estimated")
        : null;
  const from = depthSource
    ? (sourceWords(depthSource) ?? t("chart.hud.chartSource", { source: depthSource }))
    : t("chart.hud.chart");
  const source = note ? t("chart.hud.chartNote", { note }) : from;
  const record = { ...depthFigure(answer.currentDepth), source, isWhy: note !== null, title: warning ?? from };
  if (!isAtLastSpot) return record;
  const where = t("chart.boatFrom.lastKnown");
  return { ...record, source: t("chart.hud.lastSpot"), isWhy: true, title: `${record.title} · ${where}` };
}

/** Null while the sounder says nothing that still counts. */
export function sounderDepth(
  reading: DepthReading | undefined,
  boat: Pick<BoatParams, "draft" | "transducerDepth">,
  from: string | null,
  now: number,
): DepthRecord | null {
  if (!reading || !observationFresh(reading, now, FRESHNESS_MS.depth)) return null;
  const source = from ? t("chart.hud.sounderFrom", { name: from }) : t("chart.hud.sounder");
  if (reading.noBottom) {
    return { value: NO_FIGURE, unit: depthFigure(0).unit, source: t("chart.hud.noBottom"), isWhy: true, title: source };
  }
  const depthM = sounderWaterDepthM(reading, { draft: keelDraftM(boat), transducerDepth: boat.transducerDepth });
  return isPositiveNumber(depthM) ? { ...depthFigure(depthM), source, isWhy: false, title: source } : null;
}
