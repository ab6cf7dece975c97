// Reads what the instruments said in the recent past, along a track, or aboard a boat that shares it.
import { type BoatSample, parseBoatSampleRow } from "../../../src/social/boatSample.ts";
import { boatSamplesToObservations, type SampleHistory } from "../../../src/social/boatSampleHistory.ts";
import { readObservationChunk } from "../../../src/track/observationChunk.ts";
import {
  type DepthObservation,
  emptyObservations,
  type ObservationFrame,
} from "../../../src/track/observationSeries.ts";
import { summariseObservations } from "../../../src/track/observationSummary.ts";
import type { ListedTrack } from "../../../src/track/tripRecord.ts";
import type { WorkRunner } from "../../../src/workRunner.ts";
import type { ObservationStore } from "../../../storage/tracks/observationStore.ts";
import type { BackendClient } from "../../backend/backendClient.ts";
import type { TrackReads } from "./trackReads.ts";
import { readTrackRecordChunks } from "./trackRecordChunks.ts";

/**
 * The kind decides the source: "recent" reads this device's store without positions, "track" adds
 * the fixes along it, and "boat" asks the backend by id alone.
 */
export type PlotTarget =
  | { readonly kind: "recent" }
  | { readonly kind: "track"; readonly track: ListedTrack; readonly title: string }
  | { readonly kind: "boat"; readonly id: string; readonly title: string };

export type HistoryRead = SampleHistory;

export interface PlotHistoryReadsParts {
  readonly store: Pick<ObservationStore, "observationsBetween" | "observationSummariesBetween">;
  readonly reads: Pick<TrackReads, "trackFixesBetween">;
  readonly client: Pick<BackendClient, "select" | "rpc">;
  readonly runner: WorkRunner;
  /** Resolves when what was recorded so far is stored. */
  readonly settled: () => Promise<unknown>;
}

const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;

/**
 * Holds no state between calls, so pieces can be asked for in any order. A failure is thrown on to
 * the caller, and PlotHistory turns it into a part that could not be read.
 */
export class PlotHistoryReads {
  private readonly parts: PlotHistoryReadsParts;

  constructor(parts: PlotHistoryReadsParts) {
    this.parts = parts;
  }

  /** `byMinute`: as finely as a long time can be looked at. */
  async read(target: PlotTarget, from: number, to: number, byMinute: boolean): Promise<HistoryRead> {
    if (target.kind === "boat") return this.boat(target.id, from, to);
    // Asked before this resolves, the store could lack the newest readings, and the plot would end
    // too early.
    await this.parts.settled();
    const track = target.kind === "track" ? target.track : null;
    // Both are read side by side, and one that fails fails the whole read.
    const [observations, fixes] = await Promise.all([
      track?.remote ? this.remote(track, from, to) : this.own(from, to, byMinute),
      track ? this.parts.reads.trackFixesBetween(track, from, to, false, byMinute ? MINUTE_MS : 0) : [],
    ]);
    return { observations, fixes };
  }

  private async own(from: number, to: number, byMinute: boolean): Promise<HistoryRead["observations"]> {
    const { store } = this.parts;
    if (!byMinute) return store.observationsBetween(from, to);
    // The spread comes first, so the events are empty whatever the summaries carry.
    return { ...(await store.observationSummariesBetween(from, to)), events: [] };
  }

  /** What another device of the account recorded. */
  private async remote({ remote }: ListedTrack, from: number, to: number): Promise<HistoryRead["observations"]> {
    const { client, runner } = this.parts;
    const device = remote?.deviceId;
    const frames: ObservationFrame[] = [];
    const depths: DepthObservation[] = [];
    // Both ends count. dayPieces ends a piece one millisecond before the next begins, so a frame
    // on the border falls into one piece only.
    const isWithin = ({ t }: { readonly t: number }) => t >= from && t <= to;
    for await (const chunks of readTrackRecordChunks(client, { stream: "obs", from, to, ...(device && { device }) })) {
      for (const bytes of chunks) {
        // Chunks are worked through one after the other, which keeps the frames in the order the
        // chunks arrive. They are summarised for a short span too, as byMinute is not passed on to
        // here.
        const read = await runner.work("plot-chunks", bytes.length, () =>
          summariseObservations(readObservationChunk(bytes)),
        );
        frames.push(...read.frames.filter(isWithin));
        depths.push(...read.depths.filter(isWithin));
      }
    }
    return { ...emptyObservations(), frames, depths };
  }

  private async boat(id: string, from: number, to: number): Promise<HistoryRead> {
    // Days count from the start of the span, not from midnight. 36 hours give floor(1.5) + 1 = 2
    // days, the second cut to 12 hours by the minimum below; exactly 168 hours give 8, the last a
    // single millisecond long.
    const days = Array.from({ length: Math.floor((to - from) / DAY_MS) + 1 }, (_, i) => from + i * DAY_MS);
    // The answers keep the order of the days whichever comes first, so the flattened list runs
    // from the oldest day on.
    const read = await Promise.all(days.map((day) => this.boatDay(id, day, Math.min(to, day + DAY_MS - 1))));
    return boatSamplesToObservations(read.flat());
  }

  /** One answer holds some thousands of samples: of a whole week the newest would be missing. */
  private async boatDay(id: string, from: number, to: number): Promise<readonly BoatSample[]> {
    // Rounded outwards to whole milliseconds, so that a fraction cuts off no sample at either end.
    const args = { p_vessel: id, p_from: Math.floor(from), p_to: Math.ceil(to) };
    const { data, error } = await this.parts.client.rpc("boat_instrument_history", args);
    if (error) throw new Error(error.message);
    if (!Array.isArray(data)) throw new Error("boat_instrument_history returned no list");
    // A row that cannot be parsed is left out, and the others of that day still count.
    return data.flatMap((row) => parseBoatSampleRow(row) ?? []);
  }
}
