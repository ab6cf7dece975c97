// What a tapped spot comes to in words: how deep the water is there, and whether the boat could lie there.
import { emptyProbeResult, type ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { isOfficialSource } from "../../../src/data/bathymetry/registryRow.ts";
import { clockFromNow } from "../../../src/i18n/dateWords.ts";
import { type MessageKey, t } from "../../../src/i18n/index.ts";
import { type BoatParams, keelDraftM } from "../../../src/settings/boatParams.ts";
import type { TideInfo } from "../../../src/tide/tideModel.ts";
import { fmtLen, fmtLen0 } from "../../../src/units.ts";
import { STAY_DEFAULT_H } from "../../../src/watch/tide/tideRecords.ts";
import type { SpotStatus, UncertainDepth } from "../../model/spot/spotStatus.ts";
import { tideOriginWords } from "../../model/tide/tideOriginWords.ts";
import { clockHere, timeHere } from "../../model/timeHere.ts";
import { depthFigure, sourceWords } from "../hud/depthReadout.ts";

export type Verdict = "good" | "unsure" | "bad";

export interface SpotFigure {
  readonly label: string;
  readonly value: string;
  readonly unit: string;
  /** What it counts from, or when. */
  readonly note?: string | undefined;
  readonly isBad?: boolean;
}

export interface SpotWords {
  /** Null: nothing was judged. */
  readonly verdict: Verdict | null;
  readonly head: string;
  /** Below the head: why, and what is known of the chart there. */
  readonly notes: readonly string[];
  /** What to be careful about. */
  readonly warnings: readonly string[];
  readonly figures: readonly SpotFigure[];
  /** For whoever wants to know more. */
  readonly more: readonly SpotFigure[];
  /** The water of the stay. */
  readonly tideLine: string | null;
}

export const NO_WORDS: SpotWords = {
  ...{ verdict: null, head: "", notes: [], warnings: [], figures: [], more: [], tideLine: null },
};

/** The time that depths are told for. */
export interface SpotTime {
  /** Ms since 1970; null: now. */
  readonly previewAt: number | null;
  /** Null where no tide is known. */
  readonly tide: TideInfo | null;
}

/** Nearer than this the room beside the swinging boat is told. */
const NEAR_DANGER_M = 50;
const LITTLE_UNDER_KEEL_M = 0.5;

export const dayAndTime = (ms: number): string => clockFromNow(timeHere(ms), timeHere(Date.now()));

/** A depth with its tide, from a source that may be known. */
export function depthNow(
  depthM: number,
  { source, hasTide }: { readonly source: string | undefined; readonly hasTide: boolean },
  previewAt: number | null,
): SpotFigure {
  const from = source && (sourceWords(source) ?? source);
  const figure = depthFigure(depthM);
  if (!hasTide) return { label: t("readout.depth"), ...figure, note: from };
  const isLater = previewAt !== null;
  const label = isLater ? t("readout.depthAt", { time: dayAndTime(previewAt) }) : t("readout.depthNow");
  const sum = isLater ? "readout.sourcePlusTideAt" : "readout.sourcePlusTideNow";
  return { label, ...figure, note: from && t(sum, { source: from }) };
}

/** What a depth counts from that has no tide in it. */
const noTide = (source: string | undefined): string =>
  t(isOfficialSource(source) ? "readout.noTideCharted" : "readout.noTide");

const mayTouch = ({ sigma, draft }: UncertainDepth): string =>
  t("readout.lowConfMayBeUnder", { sigma: fmtLen(sigma), draft: fmtLen(draft) });

const WHY_NO_DEPTH = {
  "tide-pending": "readout.loadingTideShort",
  "tide-failed": "readout.tideUnavailable",
  "not-loaded": "readout.depthNotLoaded",
  "no-data": "readout.noDepthData",
  land: "readout.land",
} as const satisfies Readonly<Record<Exclude<SpotStatus["kind"], "depth" | "charted" | "no-chart">, MessageKey>>;

/**
 * The depth alone; what an official chart says has words of its own. `isEngraved`: lines follow the shore that look like
 * depth lines.
 */
export function depthWords(
  status: Exclude<SpotStatus, { kind: "charted" }>,
  previewAt: number | null,
  isEngraved = false,
): SpotWords {
  if (status.kind === "no-chart") {
    const head = t(status.isCharted ? "data.noChart" : "data.noChartsHere");
    const notes = [...(isEngraved ? [t("readout.coastLines")] : []), t("readout.marksNotEveryDanger")];
    return { ...NO_WORDS, head, notes };
  }
  if (status.kind !== "depth") {
    const isOpen = status.kind === "not-loaded" || status.kind.startsWith("tide-");
    return { ...NO_WORDS, verdict: isOpen ? "unsure" : null, head: t(WHY_NO_DEPTH[status.kind]) };
  }
  const { depthM, source, hasTide, uncertain } = status;
  return {
    ...NO_WORDS,
    figures: [depthNow(depthM, { source, hasTide }, previewAt)],
    warnings: [...(uncertain ? [mayTouch(uncertain)] : []), ...(hasTide ? [] : [noTide(source)])],
  };
}

/** Where the official chart says that nobody surveyed, no depth of another source makes room for a boat. */
export function heedChart(answer: ProbeAnswer, status: SpotStatus | null): ProbeAnswer {
  const isUnsurveyed = status?.kind === "charted" && status.spot.what.kind === "unsurveyed";
  if (!isUnsurveyed || !answer.known) return answer;
  return emptyProbeResult(answer, t("readout.unsurveyed"), answer.tideStatus, true);
}

/** Whether the boat could lie there, and why not. */
export function verdictWords(answer: ProbeAnswer, params: BoatParams, { previewAt, tide }: SpotTime): SpotWords {
  const { known, water, feasible, noChart, reason, tideStatus, unconfirmed, uncertain } = answer;
  if (noChart && !known) return { ...NO_WORDS, head: reason };
  const hasDepth = known && water;
  const isTideOpen = tideStatus === "pending" || tideStatus === "failed";
  const isOpen = isTideOpen || !answer.inGrid || (hasDepth && unconfirmed !== undefined);
  const lowAt = tide?.source === "harmonic" ? timeOf(tide.lowAt, previewAt) : null;
  const head = isOpen || !hasDepth ? openHead(answer) : feasible ? clearHead(answer) : refusedHead(answer, lowAt);
  const why = feasible || head.includes(reason) || unconfirmed === "checking" ? [] : [reason];
  const rodeM = feasible || isOpen || !hasDepth ? 0 : answer.rodeDeployed;
  const sureness = uncertain
    ? [
        t("readout.lowConfShallower", {
          depth: fmtLen(uncertain.depth),
          sigma: fmtLen(uncertain.sigma),
          draft: fmtLen(keelDraftM(params)),
        }),
      ]
    : [];
  const words = {
    ...NO_WORDS,
    verdict: feasible && !uncertain ? "good" : feasible || isOpen ? "unsure" : "bad",
    ...{ head, notes: [...why, ...(rodeM > 0 ? [t("readout.chainNeeded", { len: fmtLen0(rodeM) })] : [])] },
    warnings: [...sureness, ...(hasDepth && tideStatus === "none" ? [noTide(answer.depthSource)] : [])],
  } as const;
  if (!hasDepth) return words;
  const now = { source: answer.depthSource, hasTide: tideStatus === "known" };
  return {
    ...words,
    figures: [depthNow(answer.currentDepth, now, previewAt), shallowest(answer, lowAt), swing(answer)],
    more: moreFigures(answer, tide?.source === "harmonic" ? timeOf(tide.highAt, previewAt) : null),
    tideLine: tide && tideStatus === "known" ? tideWords(tide, previewAt) : null,
  };
}

/** Why there is no verdict. The reason says the same in more words, where it begins alike. */
function openHead(answer: ProbeAnswer): string {
  const { reason, unconfirmed } = answer;
  const word = openWord(answer);
  // The reason knows whether it is land, or dries.
  if (word === "readout.landOrDries" && reason) return reason;
  const verdict = t(word);
  if (unconfirmed === "checking") return verdict;
  return reason.startsWith(verdict) ? reason : t("readout.headWhy", { verdict, reason });
}

function openWord({ inGrid, known, water, tideStatus, unconfirmed }: ProbeAnswer) {
  if (tideStatus === "pending") return "readout.loadingTide";
  if (tideStatus === "failed") return "readout.tideUnavailable";
  if (!inGrid) return "readout.depthNotReadYet";
  if (known && !water) return "readout.landOrDries";
  if (!known) return "readout.noDepthDataHere";
  if (unconfirmed === "checking") return "readout.checkingHazards";
  return unconfirmed === "depth" ? "readout.noVerdict" : "readout.notConfirmedClear";
}

function clearHead({ clearanceBuffer, rodeDeployed, sternRadius, swingRadius, underKeel }: ProbeAnswer): string {
  const len = fmtLen0(rodeDeployed);
  const v = fmtLen(underKeel);
  if (clearanceBuffer >= NEAR_DANGER_M) return t("readout.headClearsV", { len, v });
  // The swing circle holds the room that the user wants beside the stern.
  return t("readout.headClears", { len, v, h: fmtLen0(swingRadius - sternRadius + clearanceBuffer) });
}

function refusedHead({ clearanceBuffer, reason, shortfall }: ProbeAnswer, lowAt: string | null): string {
  if (shortfall > 0) {
    const x = fmtLen(shortfall);
    return lowAt === null ? t("readout.headShallow", { x }) : t("readout.headShallowAt", { x, time: lowAt });
  }
  // Too deep for the rode aboard is no matter of room.
  const isRoom = clearanceBuffer < 0 && reason !== t("compute.verdict.tooTight");
  return isRoom ? t("readout.headNoRoom", { x: fmtLen0(-clearanceBuffer) }) : reason;
}

const shallowest = ({ lowDepth, underKeel }: ProbeAnswer, lowAt: string | null): SpotFigure => ({
  label: t("readout.shallowest"),
  ...depthFigure(lowDepth),
  note: lowAt === null ? t("readout.shallowestLow") : t("readout.shallowestAt", { time: lowAt }),
  isBad: underKeel < LITTLE_UNDER_KEEL_M,
});

function lengthFigure(label: string, metres: number, note?: string): SpotFigure {
  const [value = "", unit = ""] = fmtLen0(metres).split(" ");
  return { label, value, unit, note };
}

const swing = ({ swingRadius }: ProbeAnswer): SpotFigure => lengthFigure(t("readout.swingRadius"), swingRadius);

function moreFigures(answer: ProbeAnswer, highAt: string | null): SpotFigure[] {
  const { highDepth, effectiveScope, slopeDeg, feasible, clearanceBuffer } = answer;
  const slope = Math.round(slopeDeg);
  const highNote = highAt === null ? t("readout.depthHighWater") : t("readout.depthHighAt", { time: highAt });
  return [
    { label: t("readout.depthHigh"), ...depthFigure(highDepth), note: highNote },
    { label: t("readout.scopeHigh"), value: `${Math.round(effectiveScope)}:1`, unit: "" },
    ...(slope > 0 ? [{ label: t("readout.bottomSlope"), value: `${slope}°`, unit: "" }] : []),
    ...(feasible && clearanceBuffer < NEAR_DANGER_M
      ? [lengthFigure(t("readout.clearanceBuffer"), clearanceBuffer, t("readout.swingToDanger"))]
      : []),
  ];
}

/** Within a stay that begins now the hour alone says which one. */
const timeOf = (ms: number, previewAt: number | null): string => (previewAt === null ? clockHere(ms) : dayAndTime(ms));

const DAYS_FROM_H = 48;

function tideWords(tide: TideInfo, previewAt: number | null): string {
  const low = fmtLen(tide.low);
  const high = fmtLen(tide.high);
  if (tide.source === "uk-envelope") return t("readout.tideEnvelope", { low, high });
  const span =
    STAY_DEFAULT_H <= DAYS_FROM_H
      ? t("format.hours", { n: STAY_DEFAULT_H })
      : t("format.days", { n: Math.round(STAY_DEFAULT_H / 24) });
  const facts = {
    ...{ now: fmtLen(tide.now), span, low, high },
    label: tideOriginWords(tide.origin, t("data.tide.globalModel")),
    lowAt: timeOf(tide.lowAt, previewAt),
    highAt: timeOf(tide.highAt, previewAt),
  };
  return previewAt === null
    ? t("readout.tideLineNow", facts)
    : t("readout.tideLineAt", { ...facts, at: dayAndTime(previewAt) });
}
