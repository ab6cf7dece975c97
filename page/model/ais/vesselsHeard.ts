// All other vessels that anybody hears for this boat, each once: her own receiver, the crew's, and those of others.
import { mergeAisSnapshots } from "../../../src/data/ais/aisMerge.ts";
import type { AisClock, AisSnapshot, AisStaticRecord } from "../../../src/data/ais/aisTarget.ts";
import { crewAisSnapshots } from "../../../src/watch/ais/crewAisSnapshots.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";

/** By GPS time: the device's own clock may be off by more than a report is old. */
const clockOf = (state: WatchState | undefined, now: number): AisClock =>
  state?.observationClock ?? { gpsTime: now, at: now, uncertaintyMs: 0 };

/** What receivers aboard hear, also those of the crew. */
export function vesselsHeardAboard(state: WatchState | undefined, now: number): AisSnapshot | null {
  return vesselsHeard(state, [], now);
}

export function vesselsHeard(
  state: WatchState | undefined,
  internet: readonly (AisSnapshot | null)[],
  now: number,
  known?: (mmsi: number) => AisStaticRecord | undefined,
): AisSnapshot | null {
  const aboard = [state?.localAis, ...crewAisSnapshots(state?.crew?.ais ?? [], now)];
  return mergeAisSnapshots(null, [...internet, ...aboard], now, clockOf(state, now), known);
}
