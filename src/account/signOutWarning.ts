// What a sign-out will stop or lose, in words.
import { t } from "../i18n/index.ts";
import type { ArmedSection } from "../watch/alarms/armedWatch.ts";

export interface SignOutFacts {
  /** What the crew loses, already in words. */
  readonly crewLines: readonly string[];
  /** "runs": a watch or an alarm of this device; "otherRuns": one that this sign-out does not stop may run elsewhere. */
  readonly watch: "none" | "otherRuns" | "runs";
  readonly unsentMessages: number;
  /** Posts and photos. */
  readonly unsentWrites: number;
  /** Something was taken back, and others still see it. */
  readonly isStillSeen: boolean;
}

/** `letsGo`: the anchor is the crew's, and this device leaves it with the crew. */
export function watchAfterSignOut(armed: ArmedSection | undefined, letsGo: boolean): SignOutFacts["watch"] {
  const hasDepthAlarm = Boolean(armed?.grounding || armed?.sounder);
  if (letsGo) return hasDepthAlarm ? "otherRuns" : "none";
  return hasDepthAlarm || armed?.anchor ? "runs" : "none";
}

const WATCH = { none: "", otherRuns: "chart.signOut.otherWatchRuns", runs: "chart.signOut.watchRuns" } as const;

/** Nothing when there is nothing to warn of. */
export function signOutWarning({
  crewLines,
  watch,
  unsentMessages,
  unsentWrites,
  isStillSeen,
}: SignOutFacts): string | null {
  const key = WATCH[watch];
  const lines = [
    ...crewLines,
    key && t(key),
    unsentMessages > 0 && t("chart.signOut.unsentLost", { n: unsentMessages }),
    unsentWrites > 0 && t("chart.signOut.writesLost", { n: unsentWrites }),
    isStillSeen && t("chart.signOut.stillSeen"),
  ].filter(Boolean);
  return lines.length > 0 ? lines.join("\n") : null;
}
