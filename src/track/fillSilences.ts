// A boat's way as her own receiver tells it, and where that was silent as somebody aboard her does.
import type { TrackFix } from "./trackFix.ts";

/** Another receiver takes over where one was silent for so long. */
export const SILENT_MS = 30_000;

/** The first list, and of the second what falls where the first is silent. Both are ordered by time. */
export function fillSilences(fixes: readonly TrackFix[], others: readonly TrackFix[]): TrackFix[] {
  let next = 0;
  const filling = others.filter(({ t }) => {
    while (next < fixes.length && (fixes[next]?.t ?? 0) < t) next += 1;
    const [before, after] = [fixes[next - 1]?.t, fixes[next]?.t];
    const isNear = (time: number | undefined) => time !== undefined && Math.abs(time - t) <= SILENT_MS;
    return !isNear(before) && !isNear(after);
  });
  return [...fixes, ...filling].sort((a, b) => a.t - b.t);
}

/** Whether others may have something to add. `since`: when the boat was heard before, or when her way begins. */
export const hasSilence = (fixes: readonly TrackFix[], since: number): boolean =>
  fixes.some(({ t }, i) => t - (fixes[i - 1]?.t ?? since) > SILENT_MS);
