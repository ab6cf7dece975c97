// Where the boat lay at anchor along a track, as the device recorded it that has the track.
import { readObservationChunk } from "../../../src/track/observationChunk.ts";
import type { ObservationEvent } from "../../../src/track/observationSeries.ts";
import type { ListedTrack } from "../../../src/track/tripRecord.ts";
import type { WorkRunner } from "../../../src/workRunner.ts";
import type { TrackStore } from "../../../storage/tracks/trackStore.ts";
import type { BackendClient } from "../../backend/backendClient.ts";
import { endOf } from "./trackReads.ts";
import { readTrackRecordChunks } from "./trackRecordChunks.ts";

export interface Anchoring {
  readonly id: string;
  readonly lat: number;
  readonly lon: number;
  /** Wall ms. */
  readonly setAt: number;
  /**
   * Kept whole, so that `restore` can write back just what `remove` took out.
   */
  readonly event: ObservationEvent;
  /** Only the device that recorded it can delete it. */
  readonly isRemote: boolean;
}

/** Read at a time, so that the page stays free. */
const SLICE_MS = 2 * 3_600_000;

export interface PastAnchoringsParts {
  readonly store: Pick<TrackStore, "observationsBetween" | "removeObservationEvents" | "putObservations">;
  readonly runner: WorkRunner;
  readonly client: Pick<BackendClient, "select">;
  /** Hears of each event that came or went: the account is to have that too. */
  readonly changed: (event: ObservationEvent) => void;
}

/**
 * `along` chooses between the store and the account by whether the track is remote. `remove` and
 * `restore` work on the store alone, with the event that `along` handed out.
 */
export class PastAnchorings {
  private readonly parts: PastAnchoringsParts;

  constructor(parts: PastAnchoringsParts) {
    this.parts = parts;
  }

  /** One that was told several times is one. */
  async along(track: ListedTrack): Promise<readonly Anchoring[]> {
    // Keyed by the time of setting: two set events with `setAt` 1000 give one entry, which holds
    // the values of the later one in the place of the first.
    const found = new Map<string, Anchoring>();
    for await (const events of track.remote ? this.remoteEvents(track) : this.ownEvents(track)) {
      for (const event of events) {
        const { kind, anchor, t } = event;
        if (kind !== "anchor-set" || !anchor) continue;
        // An anchor without a time of its own counts as set when the event was recorded. `remove`
        // has to use the same fallback to recognise it.
        const { lat, lon, setAt = t } = anchor;
        found.set(`${setAt}`, { id: `${setAt}`, lat, lon, setAt, event, isRemote: track.remote !== undefined });
      }
    }
    return [...found.values()];
  }

  private async *ownEvents(track: ListedTrack): AsyncGenerator<readonly ObservationEvent[]> {
    const { store, runner } = this.parts;
    const end = endOf(track);
    // Both ends of a slice are included, hence the 1 ms less: a track of three hours from 0 is
    // read as 0 to 7,199,999 and 7,200,000 to 10,800,000, and no event comes twice.
    for (let from = track.start; from <= end; from += SLICE_MS) {
      const to = Math.min(end, from + SLICE_MS - 1);
      yield (await runner.work("track-anchorings", 1, () => store.observationsBetween(from, to))).events;
    }
  }

  private async *remoteEvents(track: ListedTrack): AsyncGenerator<readonly ObservationEvent[]> {
    const { client, runner } = this.parts;
    const device = track.remote?.deviceId;
    const [from, to] = [track.start, endOf(track)];
    // Without a device id the `device` key is left out altogether instead of being passed as
    // undefined.
    const wanted = { stream: "obs", ...(device && { device }), from, to } as const;
    for await (const chunks of readTrackRecordChunks(client, wanted)) {
      for (const bytes of chunks) {
        const { events } = await runner.work("track-anchorings", bytes.length, () => readObservationChunk(bytes));
        // A chunk may hold events from before or after the track, so they are cut to its span,
        // both ends included.
        yield events.filter(({ t }) => t >= from && t <= to);
      }
    }
  }

  /**
   * The time span is the event's single millisecond, and the test on kind and `setAt` spares other
   * events recorded in it. The account hears of it after the store is done, so a failed deletion
   * is not reported.
   */
  async remove({ setAt, event }: Anchoring): Promise<void> {
    const isIts = ({ kind, anchor, t }: ObservationEvent) => kind === "anchor-set" && (anchor?.setAt ?? t) === setAt;
    await this.parts.store.removeObservationEvents(event.t, event.t, isIts);
    this.parts.changed(event);
  }

  /**
   * Takes what `along` gave before the deletion; the same event is reported as on removal.
   */
  async restore({ event }: Anchoring): Promise<void> {
    await this.parts.store.putObservations({ frames: [], depths: [], events: [event] });
    this.parts.changed(event);
  }
}
