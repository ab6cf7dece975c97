// The boat's tracks as her crew shares them.
import type { DocCell } from "./cell.ts";
import { compareHlc, type Hlc } from "./hlc.ts";

/** One track of the boat, from its start to its end. Times are wall ms. */
export interface BoatTrack {
  readonly id: string;
  readonly start: number;
  /** The member that opened it. */
  readonly by: string;
  /** Absent while the track is open. */
  readonly end?: number;
  readonly endBy?: string;
  /** When nobody recorded it. */
  readonly gaps?: readonly (readonly [from: number, to: number])[];
  /** The crew's vessel when it was opened. */
  readonly vessel?: string;
}

/** A start given later for a track that exists. */
export interface TrackStart {
  readonly id: string;
  readonly start: number;
}

/** A recent track in the document's list. */
export interface TrackRow extends BoatTrack {
  readonly at: Hlc;
  /** The stamp of the write that set `start`. */
  readonly startAt?: Hlc;
}

/** When a track began, by whichever write of its start is the latest. */
export function sessionStart(
  track: Pick<BoatTrack, "id" | "start">,
  startCell?: DocCell<TrackStart> | null,
  list: readonly TrackRow[] = [],
): number {
  const row = list.find(({ id }) => id === track.id);
  const given = startCell?.v.id === track.id ? startCell : undefined;
  if (given && (!row?.startAt || compareHlc(given.at, row.startAt) >= 0)) return given.v.start;
  return row?.start ?? track.start;
}
