// Brings what this device recorded into the account, piece by piece, as long as the page lives.
import type { TrackMeta } from "../../../src/track/trackFix.ts";
import { metresAlong, sketchOf } from "../../../src/track/tripSummary.ts";
import type { WorkRunner } from "../../../src/workRunner.ts";
import type { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";
import type { OwnFixBackfill } from "./ownFixBackfill.ts";
import type { TrackReads } from "./trackReads.ts";
import type { TrackUploader } from "./trackUploader.ts";
import type { TripRecordsSync } from "./tripRecordsSync.ts";

export interface TrackArchiveParts {
  readonly runner: WorkRunner;
  /** Its journal is read whole with each question: it is kept short, also without a network. */
  readonly history: Pick<SourceHistoryStore, "compact">;
  readonly backfill: Pick<OwnFixBackfill, "step">;
  readonly trips: Pick<TripRecordsSync, "reconcile">;
  readonly uploader: Pick<TrackUploader, "step">;
  /** The page has more urgent things to do at first. */
  readonly firstAfterMs?: number;
}

const FIRST_MS = 10_000;
/** Below it the backfill has more to copy, and nothing else is done meanwhile. */
const BACKFILL_GOES_ON_MS = 60_000;
const FAILED_MS = 120_000;

/** Answers after how many milliseconds the next one is due. */
export async function archivePass({ history, backfill, trips, uploader }: TrackArchiveParts): Promise<number> {
  const backfillMs = await backfill.step();
  // Also between the hours that are copied: a day's journal takes the page a tenth of a second to read.
  await history.compact().catch((error) => console.warn("position history: not compacted", error));
  if (backfillMs < BACKFILL_GOES_ON_MS) return backfillMs;
  await trips.reconcile().catch((error) => console.warn("saved rows: not reconciled", error));
  return Math.min(backfillMs, await uploader.step());
}

/** Answers how to have the next pass at once. */
export function startTrackArchive(parts: TrackArchiveParts): () => void {
  const { runner, firstAfterMs = FIRST_MS } = parts;
  let timer: ReturnType<typeof setTimeout>;
  let running = false;
  const run = async () => {
    running = true;
    const delayMs = await runner
      .work("track-archive", 1, () => archivePass(parts))
      .catch((error) => {
        console.warn("tracks: the archive's pass failed", error);
        return FAILED_MS;
      });
    running = false;
    next(delayMs);
  };
  const next = (delayMs: number) => {
    clearTimeout(timer);
    timer = setTimeout(() => void run(), delayMs);
  };
  next(firstAfterMs);
  return () => {
    if (!running) next(0);
  };
}

/** Later ones are painted by whoever has them whole. */
const PAINTED_WITHIN_MS = 3_600_000;

/** Works out the length and the sketch of tracks that have just ended. Each is tried once. */
export class EndedTracks {
  private readonly tried = new Set<string>();
  private readonly trips: Pick<TripRecordsSync, "byId" | "paint">;
  private readonly reads: Pick<TrackReads, "line">;

  constructor(trips: EndedTracks["trips"], reads: EndedTracks["reads"]) {
    this.trips = trips;
    this.reads = reads;
  }

  async paint(tracks: readonly TrackMeta[], now = Date.now()): Promise<void> {
    for (const track of tracks) {
      const { id, start, end } = track;
      const record = this.trips.byId(id);
      if (end === null || now - end > PAINTED_WITHIN_MS || this.tried.has(id)) continue;
      if (!record || record.end === null || record.metres !== null || record.digest !== null) continue;
      this.tried.add(id);
      try {
        const line = await this.reads.line(track);
        const seconds = Math.round((end - start) / 1000);
        await this.trips.paint(id, { metres: metresAlong(line), seconds, sketch: sketchOf(line) });
      } catch (error) {
        console.warn("saved rows: no first paint", error);
      }
    }
  }
}
