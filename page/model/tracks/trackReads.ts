// The positions of a track, wherever it was recorded: here, or on another device of the account.
import { BREAK_MS, besideLon, thinTrail } from "../../../src/track/thinTrail.ts";
import type { TrackFix } from "../../../src/track/trackFix.ts";
import { readTrackFixChunk } from "../../../src/track/trackFixChunk.ts";
import { type ListedTrack, trackEnd } from "../../../src/track/tripRecord.ts";
import { stretchesOf } from "../../../src/track/tripSummary.ts";
import type { WorkRunner } from "../../../src/workRunner.ts";
import type { TrailClient, TrailContext } from "../../../storage/tracks/trailClient.ts";
import type { BackendClient } from "../../backend/backendClient.ts";
import { readTrackRecordChunks } from "./trackRecordChunks.ts";

export interface ReadPoint {
  readonly t: number;
  readonly lat: number;
  readonly lon: number;
}
/** Each stretch was recorded without a longer silence. */
export type TrackLine = readonly (readonly ReadPoint[])[];

export interface TrackReadsParts {
  readonly trail: () => Pick<TrailClient, "ask" | "fixes">;
  readonly client: Pick<BackendClient, "select">;
  /** Resolves when what was recorded so far is stored. */
  readonly settled: () => Promise<unknown>;
  readonly runner: WorkRunner;
}

/** A drawing that ran out of time goes on where it was. */
const DRAWINGS_MAX = 50;

export class TrackReads {
  private readonly parts: TrackReadsParts;

  constructor(parts: TrackReadsParts) {
    this.parts = parts;
  }

  /** In batches, by time. Fails when those of another device cannot be read. */
  async *fixes(track: ListedTrack, from = track.start, to = endOf(track)): AsyncGenerator<readonly TrackFix[]> {
    if (track.remote) {
      yield* this.remoteFixes(track, from, to);
      return;
    }
    await this.parts.settled();
    for (const ctx of contextsOf(track)) {
      let isEmpty = true;
      for await (const batch of this.parts.trail().fixes(ctx, from, to)) {
        isEmpty = false;
        yield batch;
      }
      if (!isEmpty) return;
    }
  }

  /** `isOwn`: as this device alone recorded it. With a step one position at most for each. */
  async trackFixesBetween(
    track: ListedTrack,
    from: number,
    to: number,
    isOwn = false,
    stepMs = 0,
  ): Promise<TrackFix[]> {
    const { vessel: _, ...withoutVessel } = track;
    const kept: TrackFix[] = [];
    let last = Number.NEGATIVE_INFINITY;
    for await (const batch of this.fixes(isOwn ? withoutVessel : track, from, to)) {
      for (const fix of batch) {
        const step = stepMs > 0 ? Math.floor(fix.t / stepMs) : fix.t;
        if (step !== last) kept.push(fix);
        last = step;
      }
    }
    return kept;
  }

  /** As few points as look the same. */
  line(track: ListedTrack): Promise<TrackLine> {
    return track.remote ? this.remoteLine(track) : this.ownLine(track);
  }

  private async ownLine(track: ListedTrack): Promise<TrackLine> {
    await this.parts.settled();
    const [from, to] = [track.start, endOf(track)];
    for (const ctx of contextsOf(track)) {
      for (let i = 1; i <= DRAWINGS_MAX; i += 1) {
        const { xyt, breaks, isCut } = await this.parts.trail().ask("draw", { ctx, from, to, o: { now: to } });
        if (isCut && i < DRAWINGS_MAX) continue;
        if (xyt.length > 0) return stretchesOf(xyt, breaks);
        break;
      }
    }
    return [];
  }

  private async remoteLine(track: ListedTrack): Promise<TrackLine> {
    const line: ReadPoint[][] = [];
    for await (const fixes of this.remoteFixes(track, track.start, endOf(track))) {
      const { xyt, breaks } = thinTrail(fixes);
      for (const stretch of stretchesOf(xyt, breaks)) {
        const last = line.at(-1)?.at(-1);
        const points = last
          ? stretch.map((point) => ({ ...point, lon: besideLon(point.lon, last.lon) }))
          : [...stretch];
        if (last && (points[0]?.t ?? 0) - last.t <= BREAK_MS) line.at(-1)?.push(...points);
        else line.push(points);
      }
    }
    return line;
  }

  /** The boat's own positions; where no device read any, those of the device that recorded the track. */
  private async *remoteFixes(track: ListedTrack, from: number, to: number): AsyncGenerator<readonly TrackFix[]> {
    const device = track.remote?.deviceId;
    const sources = [{ stream: "boat" }, { stream: "own", ...(device && { device }) }] as const;
    for (const source of sources) {
      let lastT = Number.NEGATIVE_INFINITY;
      for await (const chunks of readTrackRecordChunks(this.parts.client, { ...source, from, to })) {
        for (const bytes of chunks) {
          const all = await this.parts.runner.work("track-chunks", bytes.length, () => readTrackFixChunk(bytes));
          // Two devices may have read the boat at once: the second chunk of the same time adds nothing.
          const after = lastT;
          const fixes = all.filter(({ t, aboard }) => t > after && t >= from && t <= to && aboard !== false);
          lastT = fixes.at(-1)?.t ?? lastT;
          if (fixes.length > 0) yield fixes;
        }
      }
      if (lastT > Number.NEGATIVE_INFINITY) return;
    }
  }
}

export const endOf = (track: Pick<ListedTrack, "end" | "remote">): number => trackEnd(track, Date.now());

/** The vessel's positions; of an old track, which names none, what this device recorded. */
const contextsOf = ({ vessel }: ListedTrack): readonly TrailContext[] =>
  vessel === undefined ? [{}] : [{ vessel }, {}];
