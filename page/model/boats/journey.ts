// Where a boat has been lately, as she shows it to others: read page by page, with an end.
import { t } from "../../../src/i18n/index.ts";
import { isRecord } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { isTrackPoint, type TrackPoint } from "../../../src/social/liveBoat.ts";
import { type CallBackend, callBackend } from "../../backend/backendCall.ts";

export interface Journey {
  /** From when it shows, wall ms. */
  readonly since: number;
  readonly points: readonly TrackPoint[];
  /** Where the next page begins; null: that was all. */
  readonly after: number | null;
}

/** A backend that counts the beginning back from now gives each page another one. */
const NEW_STARTS_MAX = 2;

/**
 * Tells what came after each page. `from`: what an earlier read came to. Null: she shows no journey. Fails with the words
 * to show.
 */
export async function readJourney(
  vessel: string,
  progress: (journey: Journey) => void,
  from: Journey | null = null,
  call: CallBackend = callBackend,
): Promise<Journey | null> {
  // What is complete is read anew.
  let journey = from?.after == null ? null : from;
  for (let newStarts = 0; ; ) {
    const { data, problem } = await call("boat_journey", { p_vessel: vessel, p_after: journey?.after ?? null });
    if (problem) throw new Error(t("social.boat.journeyFailed"), { cause: problem });
    if (!isRecord(data) || !isFiniteNumber(data.since) || !Array.isArray(data.points)) return null;
    const { since, after } = data;
    if (journey && journey.since !== since && newStarts < NEW_STARTS_MAX) {
      newStarts += 1;
      journey = null;
      continue;
    }
    const before: number = journey?.after ?? Number.NEGATIVE_INFINITY;
    journey = {
      since,
      points: [...(journey?.points ?? []), ...data.points.filter(isTrackPoint)],
      // A page that doesn't lead on is the last.
      after: isFiniteNumber(after) && after > before ? after : null,
    };
    progress(journey);
    if (journey.after === null) return journey;
  }
}
