// What the present step of anchoring should know: whether the boat can lie here, how far she has backed down, what went
// wrong.
import { html, nothing } from "lit-html";
import { num, t } from "../../../src/i18n/index.ts";
import { round } from "../../../src/numbers.ts";
import { fmtLen, fmtLen0 } from "../../../src/units.ts";
import type { AnchoringFacts, AnchorPreview } from "../../model/anchor/anchoringFacts.ts";

export type StatusFacts = Pick<AnchoringFacts, "mode" | "arming" | "preview" | "chartAnswer" | "backedM" | "refused">;

/**
 * `detail` is an empty string, not null, where there is nothing to add.
 */
export interface StepStatus {
  readonly tone: "good" | "warn" | "bad" | "";
  readonly title: string;
  readonly detail: string;
}

/**
 * Leaves out null and empty words, so no separator stands alone.
 */
const joined = (...words: readonly (string | null)[]): string => words.filter(Boolean).join(" · ");

/** Nothing where the step needs no words. */
export function stepStatus(facts: StatusFacts): StepStatus | null {
  const { mode, arming, preview, chartAnswer, backedM, refused } = facts;
  // Comes before the mode, so an anchor that the watch has not taken in time is told in whatever
  // mode the page is.
  if (arming === "late") return { tone: "bad", title: t("anchorConsole.armLateText"), detail: "" };
  // Without a preview there is no judgement, and the chart's answer, if there is one, tells why.
  if (mode === "anchoring") return preview ? verdict(preview) : noVerdict(chartAnswer);
  if (mode !== "setting") return null;
  const title =
    backedM === null ? t("anchorConsole.backDown") : t("anchorConsole.backingDown", { dist: fmtLen0(backedM) });
  return refused === null
    ? { tone: "", title, detail: t("anchorConsole.setWhenHolds") }
    : { tone: "warn", title, detail: refused };
}

const noVerdict = (why: string | null): StepStatus => ({
  tone: "",
  title: t("anchorConsole.noVerdict"),
  detail: why ?? "",
});

/**
 * Not feasible is told as bad only where the depth is known; with an unknown depth it is no
 * verdict, with the reason as its detail. A feasible place is good only when it is neither
 * uncertain nor unconfirmed; either one alone makes it a warning.
 */
function verdict({ feasible, uncertain, unconfirmed, depth, reason, chain }: AnchorPreview): StepStatus {
  const depthWords = depth === null ? null : t("anchorConsole.depth", { depth: fmtLen(depth) });
  if (!feasible) {
    if (depth === null) return noVerdict(reason);
    return { tone: "bad", title: t("anchorConsole.notAnchorableHere"), detail: joined(reason, depthWords) };
  }
  const isSure = !uncertain && !unconfirmed;
  return {
    tone: isSure ? "good" : "warn",
    title: isSure
      ? t("anchorConsole.anchorableHere")
      : t("anchorConsole.anchorableIf", { what: t("anchorConsole.ifDepthHolds") }),
    detail: joined(depthWords, chain && chainWords(chain)),
  };
}

/**
 * Other words where the rode is what limits the length.
 */
function chainWords({ m, scope, limit }: NonNullable<AnchorPreview["chain"]>): string {
  const words = { len: fmtLen0(m), scope: num(round(scope, 1)) };
  return t(limit === "rode" ? "anchorConsole.chainLetOutRode" : "anchorConsole.chainLetOut", words);
}

/**
 * Holds what the latest `set` worked out. `set` draws nothing itself: the owner renders
 * `template()` afterwards.
 */
export class StatusChip {
  private readonly tryAgain: (() => void) | undefined;
  private status: StepStatus | null = null;
  private isLate = false;

  /** `tryAgain` sends an anchor once more that the watch has not taken. */
  constructor(tryAgain?: () => void) {
    this.tryAgain = tryAgain;
  }

  set(facts: StatusFacts): void {
    this.status = stepStatus(facts);
    // Kept beside the status, because a "bad" tone alone doesn't tell a late anchor from a place
    // where she can't lie.
    this.isLate = facts.arming === "late";
  }

  template(): unknown {
    const { status } = this;
    if (!status) return nothing;
    // The button needs both a late anchor and a callback to run.
    const again = this.isLate && this.tryAgain;
    return html`<div class="qm-step" data-tone=${status.tone} role="status">
      <div class="qm-step-words"><strong aria-live="off">${status.title}</strong><span>${status.detail}</span></div>
      ${again ? html`<button type="button" class="qm-button" @click=${again}>${t("anchorConsole.tryAgain")}</button>` : nothing}
    </div>`;
  }
}
