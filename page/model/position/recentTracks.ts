// Where this device and the boat were in the last minutes, and what her instruments said, as it was recorded.
import type { TimedFix } from "../../../src/anchoring/anchorLanding.ts";
import type { ObservationSeries } from "../../../src/track/observationSeries.ts";
import { sourceKey } from "../../../src/track/sourceHistory.ts";
import type { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";
import type { ObservationStore } from "../../../storage/tracks/observationStore.ts";
import type { TrackObservations } from "../../../storage/tracks/trackObservations.ts";
import type { OwnHistory } from "./historySteps.ts";

export interface RecordedPositions {
  readonly ownHistory: Pick<OwnHistory, "deviceId" | "settled">;
  readonly history: Pick<SourceHistoryStore, "between">;
  readonly observations: Pick<TrackObservations, "flush">;
  readonly store: Pick<ObservationStore, "observationsBetween">;
}

/** As this device heard them, in time order. */
export async function recentPositions(
  { ownHistory, history }: RecordedPositions,
  from: number,
  to: number,
): Promise<{ readonly own: readonly TimedFix[]; readonly boat: readonly TimedFix[] }> {
  // Waits first, so that the id and the fixes are both read after work still under way has ended.
  await ownHistory.settled();
  const id = ownHistory.deviceId;
  // Without an id for this device no key could match, so the query is spared and both lists come
  // out empty.
  const sources = id === null ? [] : await history.between(from, to);
  // Both keys end in this device's id: for "x1" they are "device:x1" and "boat:x1", so boat
  // positions kept under another device's id are left out.
  const of = (kind: string): readonly TimedFix[] =>
    sources.find(({ ref }) => sourceKey(ref) === `${kind}:${id}`)?.fixes ?? [];
  return { own: of("device"), boat: of("boat") };
}

export async function recentObservations(
  { observations, store }: RecordedPositions,
  from: number,
  to: number,
): Promise<ObservationSeries> {
  // The query reads the store, so what still waits to be written has to go there first, or the
  // newest observations could be missing.
  await observations.flush();
  return store.observationsBetween(from, to);
}
