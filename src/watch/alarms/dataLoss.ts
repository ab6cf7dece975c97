// One chime for each time the armed grounding alarm lacks the tide or depth data that it looks ahead with.
import type { GroundVerdict } from "../../compute/courseJudgement.ts";
import { t } from "../../i18n/index.ts";
import type { DepthArm } from "../depth/depthEpisode.ts";
import { STALL_MS } from "../host/guardTimings.ts";

const TIDE = "tide-failed";
const NO_DEPTHS = "no-depths";

/** What is missing, or null. A failed depth window is named by its failure streak. Data that still loads is no loss. */
export function dataLossKey({ ground, groundGap, failedSince }: GroundVerdict, arm: DepthArm): string | null {
  if (groundGap === "tide-failed") return TIDE;
  if (groundGap === "no-chart" || groundGap === "nodata") return NO_DEPTHS;
  const isWindowFailed = groundGap === "depth-failed" || groundGap === "ahead-failed";
  // An alarm that never saw clear water cannot arm on what failed reads left.
  const isBlind = ground?.failed === true && arm === "pending";
  return isWindowFailed || isBlind ? `win:${failedSince ?? "unknown"}` : null;
}

/** The boat is checked, but what she is checked with still loads, for however long, or could not be read. */
export const lacksData = ({ groundGap }: GroundVerdict): boolean =>
  groundGap !== undefined && /^(?:depth|ahead|tide)-(?:loading|pending|failed)$/.test(groundGap);

export const dataLossLine = (key: string): string => t(key === NO_DEPTHS ? "core.noDepthsLine" : "core.dataLossLine");

/** Whether a loss is worth a chime: a failure streak and uncharted waters one, a lost tide one each time it begins. */
function lossCue(
  shown: string | null,
  key: string | null,
  cuedStreak: string | null,
): { readonly cue: boolean; readonly cuedStreak: string | null } {
  if (key === null) return { cue: false, cuedStreak };
  if (key === TIDE) return { cue: shown !== key, cuedStreak };
  return { cue: key !== cuedStreak, cuedStreak: key };
}

export class DataLoss {
  /** The loss shown now. */
  key: string | null = null;
  /** Its chime is owed. */
  owed = false;
  private cuedStreak: string | null = null;
  /** Since when there have been no depths, monotonic. */
  private unchartedSince: number | null = null;

  take(m: number, found: string | null): void {
    this.unchartedSince = found === NO_DEPTHS ? (this.unchartedSince ?? m) : null;
    // A hole in the chart that she sails over is not worth a word.
    const key = this.unchartedSince !== null && m - this.unchartedSince < STALL_MS ? null : found;
    const { cue, cuedStreak } = lossCue(this.key, key, this.cuedStreak);
    this.owed = key !== null && (this.owed || cue);
    this.key = key;
    this.cuedStreak = cuedStreak;
  }

  heard(): void {
    this.owed = false;
  }
}
