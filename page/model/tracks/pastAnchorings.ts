// Where the boat lay at anchor along a track, as this device recorded it.
import type { ObservationEvent } from "../../../src/track/observationSeries.ts";
import type { TrackRow } from "../../../src/track/tripRecord.ts";
import type { WorkRunner } from "../../../src/workRunner.ts";
import type { TrackStore } from "../../../storage/tracks/trackStore.ts";
import { endOf } from "./trackReads.ts";

export interface Anchoring {
  readonly id: string;
  readonly lat: number;
  readonly lon: number;
  /** Wall ms. */
  readonly setAt: number;
  readonly event: ObservationEvent;
}

/** Read at a time, so that the page stays free. */
const SLICE_MS = 2 * 3_600_000;

type Store = Pick<TrackStore, "observationsBetween" | "removeObservationEvents" | "putObservations">;

export class PastAnchorings {
  private readonly store: Store;
  private readonly runner: WorkRunner;
  /** Hears of each event that came or went: the account is to have that too. */
  private readonly changed: (event: ObservationEvent) => void;

  constructor(store: Store, runner: WorkRunner, changed: (event: ObservationEvent) => void) {
    this.store = store;
    this.runner = runner;
    this.changed = changed;
  }

  /** One that was told several times is one. */
  async along(track: TrackRow): Promise<readonly Anchoring[]> {
    if (track.remote) return [];
    const found = new Map<string, Anchoring>();
    const end = endOf(track);
    for (let from = track.start; from <= end; from += SLICE_MS) {
      const to = Math.min(end, from + SLICE_MS - 1);
      const read = () => this.store.observationsBetween(from, to);
      const { events } = await this.runner.work("track-anchorings", 1, read);
      for (const event of events) {
        const { kind, anchor, t } = event;
        if (kind !== "anchor-set" || !anchor) continue;
        const { lat, lon, setAt = t } = anchor;
        found.set(`${setAt}`, { id: `${setAt}`, lat, lon, setAt, event });
      }
    }
    return [...found.values()];
  }

  async remove({ setAt, event }: Anchoring): Promise<void> {
    const isIts = ({ kind, anchor, t }: ObservationEvent) => kind === "anchor-set" && (anchor?.setAt ?? t) === setAt;
    await this.store.removeObservationEvents(event.t, event.t, isIts);
    this.changed(event);
  }

  async restore({ event }: Anchoring): Promise<void> {
    await this.store.putObservations({ frames: [], depths: [], events: [event] });
    this.changed(event);
  }
}
