// Puts the boat's anchors into the track's log, and tells the watch which of them stand there.

import type { ObservationEvent } from "../../src/track/observationSeries.ts";
import type { AnchorCommand } from "../../src/watch/anchor/anchorCommands.ts";
import { type AnchorMark, anchorMarkKey } from "../../src/watch/anchor/sharedAnchor.ts";
import type { TrackObservations } from "../tracks/trackObservations.ts";

/**
 * Each mark is logged once, under its key. Its last event is remembered until the watch drops the
 * mark, and when the log reports that event as stored, the watch is told that the mark was seen.
 */
export class AnchorEvents {
  private readonly log: Pick<TrackObservations, "event" | "stored">;
  /** By the mark's key, its last event. */
  private readonly told = new Map<string, ObservationEvent>();

  constructor(log: Pick<TrackObservations, "event" | "stored">, command: (command: AnchorCommand) => void) {
    this.log = log;
    log.stored.add(({ events }) => {
      // Compares by object identity: an equal copy of the event would not count as stored.
      const keys = [...this.told].flatMap(([key, event]) => (events.includes(event) ? [key] : []));
      if (keys.length > 0) command({ type: "anchor.marks-seen", keys });
    });
  }

  /** `marks`: those that the watch still keeps. */
  take(marks: readonly AnchorMark[]): void {
    const kept = new Map(marks.map((mark) => [anchorMarkKey(mark), mark]));
    // A forgotten key is no longer reported, and its mark would be logged anew if it came back.
    for (const key of this.told.keys()) if (!kept.has(key)) this.told.delete(key);
    for (const [key, mark] of kept) {
      if (this.told.has(key)) continue;
      for (const event of eventsOf(mark)) {
        this.log.event(event);
        // For a raised anchor the second pass overwrites the first, so the mark counts as seen
        // only once the raise is stored, not the set.
        this.told.set(key, event);
      }
    }
  }
}

function eventsOf({ anchor: { lat, lon, radiusM, setAt }, raisedAt }: AnchorMark): ObservationEvent[] {
  const anchor = { lat, lon, radiusM, setAt };
  const set: ObservationEvent = { t: setAt, kind: "anchor-set", anchor };
  return raisedAt === undefined ? [set] : [set, { t: raisedAt, kind: "anchor-raise", anchor }];
}
