// Saves what this device recorded aboard of a track that the crew's document replaces or ends behind its back.
import type { TrackAboard } from "../../trackState.ts";
import { mergeTrackList, sessionStart, shortReplacedTrack, type TrackRow, trackGaps } from "./boatTrack.ts";
import type { CrewDoc } from "./crewDoc.ts";
import type { Hlc } from "./hlc.ts";

/** A track that ended longer ago than this was ended by somebody who could not hear that it went on. */
const LATE_END_MS = 120_000;

export interface KeepTrackHow {
  /** Wall ms. */
  readonly t: number;
  /** This device's last fix aboard during the open track. */
  readonly aboard: TrackAboard | null;
}

/**
 * `before`: this device's document; `after`: what came from the crew makes of it. The old track is listed up to this
 * device's last fix aboard. `after` itself when nothing would be lost.
 */
export function keepTrack(before: CrewDoc, after: CrewDoc, at: Hlc, { t, aboard }: KeepTrackHow): CrewDoc {
  const open = before.track?.v;
  const next = after.track?.v;
  if (!open || open.end !== undefined || !next || aboard?.id !== open.id) return after;

  const isReplaced = next.id !== open.id;
  const lateEnd = !isReplaced && next.end !== undefined && t - next.end > LATE_END_MS ? next.end : null;
  const start = sessionStart(open, before.trackStart, before.trackList);
  const end = Math.floor(aboard.t);
  const isLost = isReplaced ? !shortReplacedTrack(start, t) : lateEnd !== null && end > lateEnd;
  if (!isLost || end < start) return after;

  const gaps = trackGaps(open.gaps, isReplaced ? undefined : next.gaps);
  const startCell = before.trackStart?.v.id === open.id ? before.trackStart : undefined;
  const row: TrackRow = {
    ...{ id: open.id, start, by: open.by, end, at },
    ...(startCell && { startAt: startCell.at }),
    ...(gaps.length > 0 && { gaps }),
    ...(!isReplaced && next.endBy !== undefined && { endBy: next.endBy }),
    ...(open.vessel !== undefined && { vessel: open.vessel }),
  };
  return { ...after, trackList: mergeTrackList(after.trackList, [row]) };
}
