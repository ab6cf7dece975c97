// The positions of a track, wherever it was recorded: here, or on another device of the account.
import { fillSilences, hasSilence, SILENT_MS } from "../../../src/track/fillSilences.ts";
import { BREAK_MS, besideLon, thinTrail } from "../../../src/track/thinTrail.ts";
import type { TrackFix } from "../../../src/track/trackFix.ts";
import { readTrackFixChunk } from "../../../src/track/trackFixChunk.ts";
import { type ListedTrack, trackEnd } from "../../../src/track/tripRecord.ts";
import { stretchesOf } from "../../../src/track/tripSummary.ts";
import type { WorkRunner } from "../../../src/workRunner.ts";
import type { TrailClient, TrailContext } from "../../../storage/tracks/trailClient.ts";
import type { BackendClient } from "../../backend/backendClient.ts";
import { readTrackRecordChunks, type WantedChunks } from "./trackRecordChunks.ts";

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

  /** The boat's own positions, and where her receiver was silent those of the device that recorded the track. */
  private async *remoteFixes(track: ListedTrack, from: number, to: number): AsyncGenerator<readonly TrackFix[]> {
    const device = track.remote?.deviceId;
    const ownFrom = (start: number) =>
      new Stretches(this.recorded({ stream: "own", ...(device && { device }), from: start, to }));
    let own: Stretches | undefined;
    let since = from;
    for await (const fixes of this.recorded({ stream: "boat", from, to })) {
      const lastT = fixes.at(-1)?.t ?? since;
      if (hasSilence(fixes, since)) {
        own ??= ownFrom(since);
        yield fillSilences(fixes, await own.between(since, lastT));
      } else yield fixes;
      since = lastT + SILENT_MS;
    }
    if (since < to) yield* (own ?? ownFrom(since)).from(since);
  }

  private async *recorded(wanted: WantedChunks): AsyncGenerator<readonly TrackFix[]> {
    const { from, to } = wanted;
    let lastT = Number.NEGATIVE_INFINITY;
    for await (const chunks of readTrackRecordChunks(this.parts.client, wanted)) {
      for (const bytes of chunks) {
        const all = await this.parts.runner.work("track-chunks", bytes.length, () => readTrackFixChunk(bytes));
        // Two devices may have read the boat at once: the second chunk of the same time adds nothing.
        const after = lastT;
        const fixes = all.filter(({ t, aboard }) => t > after && t >= from && t <= to && aboard !== false);
        lastT = fixes.at(-1)?.t ?? lastT;
        if (fixes.length > 0) yield fixes;
      }
    }
  }
}

/** Positions that come in batches by their time, of which only some stretches are wanted, one after the other. */
class Stretches {
  private readonly batches: AsyncGenerator<readonly TrackFix[]>;
  private held: readonly TrackFix[] = [];

  constructor(batches: AsyncGenerator<readonly TrackFix[]>) {
    this.batches = batches;
  }

  async between(start: number, end: number): Promise<readonly TrackFix[]> {
    while ((this.held.at(-1)?.t ?? start) <= end) {
      const next = await this.batches.next();
      if (next.done) break;
      this.held = [...this.held, ...next.value].filter(({ t }) => t >= start);
    }
    const wanted = this.held.filter(({ t }) => t >= start && t <= end);
    this.held = this.held.filter(({ t }) => t > end);
    return wanted;
  }

  async *from(start: number): AsyncGenerator<readonly TrackFix[]> {
    yield this.held.filter(({ t }) => t >= start);
    for await (const batch of this.batches) yield batch.filter(({ t }) => t >= start);
  }
}

export const endOf = (track: Pick<ListedTrack, "end" | "remote">): number => trackEnd(track, Date.now());

/** The vessel's positions; of an old track, which names none, what this device recorded. */
const contextsOf = ({ vessel }: ListedTrack): readonly TrailContext[] =>
  vessel === undefined ? [{}] : [{ vessel }, {}];
