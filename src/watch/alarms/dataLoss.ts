// One chime for each time the armed grounding alarm loses the tide or depth data that it looks ahead with.
import type { GroundVerdict } from "../../compute/courseJudgement.ts";
import type { DepthArm } from "../depth/depthEpisode.ts";

const TIDE = "tide-failed";

/**
 * What was lost, or null. A failed depth window is named by its failure streak. Data that still loads, and water
 * without a chart, are no loss.
 */
export function dataLossKey({ ground, groundGap, failedSince }: GroundVerdict, arm: DepthArm): string | null {
  if (groundGap === "tide-failed") return TIDE;
  const isWindowFailed = groundGap === "depth-failed" || groundGap === "ahead-failed";
  // An alarm that never saw clear water cannot arm on what failed reads left.
  const isBlind = ground?.failed === true && arm === "pending";
  return isWindowFailed || isBlind ? `win:${failedSince ?? "unknown"}` : null;
}

/** Whether a loss is worth a chime: a failure streak one, a lost tide one each time it begins. */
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

  take(key: string | null): void {
    const { cue, cuedStreak } = lossCue(this.key, key, this.cuedStreak);
    this.owed = key !== null && (this.owed || cue);
    this.key = key;
    this.cuedStreak = cuedStreak;
  }

  heard(): void {
    this.owed = false;
  }
}
