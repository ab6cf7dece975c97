// What a tapped spot comes to in words: how deep the water is there, and whether the boat could lie there.
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { ENC_LABEL, SURVEY_LABEL } from "../../../src/data/bathymetry/registryRow.ts";
import { type MessageKey, t } from "../../../src/i18n/index.ts";
import { type BoatParams, keelDraftM } from "../../../src/settings/boatParams.ts";
import { fmtLen, fmtLen0 } from "../../../src/units.ts";
import { type DepthWord, depthFigure, depthStateOf } from "../hud/depthReadout.ts";

export type Verdict = "good" | "unsure" | "bad";

export interface SpotFigure {
  readonly label: string;
  readonly value: string;
  readonly unit: string;
  /** What it counts from, or when. */
  readonly note?: string;
  readonly isBad?: boolean;
}

export interface SpotWords {
  /** Null: nothing was judged. */
  readonly verdict: Verdict | null;
  readonly head: string;
  /** Below the head: why, and how sure the depth is. */
  readonly notes: readonly string[];
  readonly figures: readonly SpotFigure[];
}

/** Nearer than this the room beside the swinging boat is told. */
const NEAR_DANGER_M = 50;
const LITTLE_UNDER_KEEL_M = 0.5;

const WHY_NO_DEPTH = {
  nochart: "data.noChart",
  "tide-pending": "readout.loadingTideShort",
  "tide-failed": "readout.tideUnavailable",
  loading: "readout.depthNotLoaded",
  outside: "readout.depthNotLoaded",
  noposition: "readout.depthNotLoaded",
  nodata: "readout.noDepthData",
  land: "readout.land",
} as const satisfies Readonly<Record<Exclude<DepthWord, "ok">, MessageKey>>;

/** The chart data name their sources by codes that few sailors know. */
const SOURCES: ReadonlyMap<string | undefined, "data.depthSource.chart" | "data.depthSource.survey"> = new Map([
  [ENC_LABEL, "data.depthSource.chart"],
  [SURVEY_LABEL, "data.depthSource.survey"],
] as const);

function sourceWords(label: string | undefined): string | undefined {
  const key = SOURCES.get(label);
  return key ? t(key) : label;
}

const draftOf = (params: BoatParams): string => fmtLen(keelDraftM(params));

function depthNow({ currentDepth, depthSource, tideStatus }: ProbeAnswer): SpotFigure {
  const hasTide = tideStatus === "known";
  const source = sourceWords(depthSource);
  const note = source && hasTide ? t("readout.sourcePlusTideNow", { source }) : source;
  const label = t(hasTide ? "readout.depthNow" : "readout.depth");
  return { label, ...depthFigure(currentDepth), ...(note && { note }) };
}

const withoutTide = ({ tideStatus }: ProbeAnswer): string[] => (tideStatus === "none" ? [t("readout.noTide")] : []);

/** The depth alone. */
export function depthWords(answer: ProbeAnswer, params: BoatParams): SpotWords {
  const state = depthStateOf(answer);
  if (state !== "ok") return { verdict: null, head: t(WHY_NO_DEPTH[state]), notes: [], figures: [] };
  const { uncertain } = answer;
  const sureness = uncertain
    ? [t("readout.lowConfMayBeUnder", { sigma: fmtLen(uncertain.sigma), draft: draftOf(params) })]
    : [];
  return { verdict: null, head: "", notes: [...sureness, ...withoutTide(answer)], figures: [depthNow(answer)] };
}

/** Whether the boat could lie there, and why not. */
export function verdictWords(answer: ProbeAnswer, params: BoatParams): SpotWords {
  const { known, water, feasible, noChart, reason, tideStatus, unconfirmed, uncertain } = answer;
  if (noChart && !known) return { verdict: null, head: reason, notes: [], figures: [] };
  const hasDepth = known && water;
  const isTideOpen = tideStatus === "pending" || tideStatus === "failed";
  const isOpen = isTideOpen || !answer.inGrid || (hasDepth && unconfirmed !== undefined);
  const head = isOpen || !hasDepth ? openHead(answer) : feasible ? clearHead(answer) : refusedHead(answer);
  const why = feasible || head.includes(reason) || unconfirmed === "checking" ? [] : [reason];
  const sureness = uncertain
    ? [
        t("readout.lowConfShallower", {
          depth: fmtLen(uncertain.depth),
          sigma: fmtLen(uncertain.sigma),
          draft: draftOf(params),
        }),
      ]
    : [];
  return {
    verdict: feasible && !uncertain ? "good" : feasible || isOpen ? "unsure" : "bad",
    head,
    notes: [...why, ...sureness, ...(hasDepth ? withoutTide(answer) : [])],
    figures: hasDepth ? [depthNow(answer), shallowest(answer), swing(answer)] : [],
  };
}

/** Why there is no verdict. The reason says the same in more words, where it begins alike. */
function openHead(answer: ProbeAnswer): string {
  const { reason, unconfirmed } = answer;
  const verdict = t(openWord(answer));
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

function refusedHead({ clearanceBuffer, reason, shortfall }: ProbeAnswer): string {
  if (shortfall > 0) return t("readout.headShallow", { x: fmtLen(shortfall) });
  // Too deep for the rode aboard is no matter of room.
  const isRoom = clearanceBuffer < 0 && reason !== t("compute.verdict.tooTight");
  return isRoom ? t("readout.headNoRoom", { x: fmtLen0(-clearanceBuffer) }) : reason;
}

const shallowest = ({ lowDepth, underKeel }: ProbeAnswer): SpotFigure => ({
  label: t("readout.shallowest"),
  ...depthFigure(lowDepth),
  note: t("readout.shallowestLow"),
  isBad: underKeel < LITTLE_UNDER_KEEL_M,
});

function swing({ swingRadius }: ProbeAnswer): SpotFigure {
  const [value = "", unit = ""] = fmtLen0(swingRadius).split(" ");
  return { label: t("readout.swingRadius"), value, unit };
}
