// Whether the drop can be called, and what is missing for it, in words.
import { t } from "../../i18n/index.ts";
import { fmtSpeed } from "../../units.ts";

/** Slower than this, nobody can tell from positions when she will be there: no call comes. Metres a second. */
export const LEAST_TOWARD = 0.1;

export interface SpeechCheck {
  /** "unknown": it may work, and nobody has heard it yet. */
  readonly state: "ready" | "blocked" | "unknown";
  readonly why: string;
}

export interface ReadinessInput {
  readonly planned: boolean;
  /** How many points of the quay are known. */
  readonly taps: number;
  readonly positionProblem: string | null;
  /** How long the anchor sinks. */
  readonly leadS: number | null;
  readonly dropRateSet: boolean;
  /** The bow lies beyond the line of the quay. */
  readonly across: boolean;
  readonly bowFirst: boolean;
  readonly speech: SpeechCheck;
}

export function sternToReadiness(input: ReadinessInput): { readonly ready: boolean; readonly text: string } {
  const { planned, taps, positionProblem, leadS, dropRateSet, across, bowFirst, speech } = input;
  const missing: string[] = [];
  if (!planned) missing.push(t(taps === 0 ? "anchorTools.noQuayLine" : "anchorTools.tapSecondLower"));
  if (positionProblem !== null) missing.push(positionProblem);
  if (planned && leadS === null) missing.push(t(dropRateSet ? "anchorTools.noDepthSink" : "anchorTools.noPayOutRate"));
  if (planned && positionProblem === null) {
    if (across) missing.push(t("anchorTools.bowAcross"));
    else if (bowFirst) missing.push(t("anchorTools.bowPoints"));
  }
  if (speech.state === "blocked") missing.push(t("anchorTools.speechFix", { why: speech.why }));
  if (missing.length > 0) return { ready: false, text: t("anchorTools.notReady", { list: missing.join("; ") }) };
  const unchecked = speech.state === "unknown" ? t("anchorTools.speechUnchecked", { why: speech.why }) : "";
  return { ready: true, text: t("anchorTools.readyLine", { speed: fmtSpeed(LEAST_TOWARD), unchecked }) };
}
