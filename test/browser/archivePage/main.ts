// A page on which a day's positions are copied and sent, and which counts how long that keeps it from anything else.
import { OwnFixBackfill } from "../../../page/model/tracks/ownFixBackfill.ts";
import { archivePass } from "../../../page/model/tracks/trackArchive.ts";
import { TrackUploader } from "../../../page/model/tracks/trackUploader.ts";
import { PageWork } from "../../../page/run/pageWork.ts";
import type { TrackMeta } from "../../../src/track/trackFix.ts";
import { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";
import { TrackStore } from "../../../storage/tracks/trackStore.ts";

const DAY_MS = 86_400_000;
const HOUR_MS = 3_600_000;
const FIRST = Date.now() - 30 * DAY_MS;
const MORE_TO_COPY_MS = 60_000;
const VESSEL = "5f0c2a52-0b6e-7c3a-8f00-000000000001";

const work = new PageWork();
const store = new TrackStore();
const history = new SourceHistoryStore(undefined, { runner: work });
const rows: TrackMeta[] = [];

const cell = () => {
  let text: string | null = null;
  const set = (next: string) => {
    text = next;
  };
  return { get: () => text, set };
};
const device = {
  ...{ account: () => "ann", device: () => "d1", online: () => true, rows: () => rows, settled: async () => {} },
  loaded: () => true,
};
const uploader = new TrackUploader(
  { ...device, store: history, observations: async () => [], alone: (run) => run() },
  { put: async () => [], have: async () => [] },
  cell(),
);
const backfill = new OwnFixBackfill(
  {
    ...{ ...device, boat: () => VESSEL, history },
    counts: (from, to) => store.fixCounts(from, to),
    fixes: (from, to) => store.fixesBetween(from, to),
    keep: (fixes) => history.append({ kind: "device", id: "d1", name: "" }, fixes).then(() => true),
  },
  cell(),
);

/** A position a second, on the way round an island. */
const fixesOf = (from: number) =>
  Array.from({ length: HOUR_MS / 1000 }, (_, second) => {
    const t = from + second * 1000;
    const turn = (t - FIRST) / DAY_MS;
    return { t, lat: 46.8 + Math.sin(turn) / 10, lon: -30 + Math.cos(turn) / 10, accuracy: 5, speed: 3, course: 90 };
  });

let longestMs = 0;
new PerformanceObserver((list) => {
  for (const { duration } of list.getEntries()) longestMs = Math.max(longestMs, duration);
}).observe({ type: "longtask" });

/** One step after the other, without the pauses between them. */
async function bringAll(day: TrackMeta): Promise<void> {
  const parts = { runner: work, history, backfill, uploader, trips: { reconcile: async () => {} } };
  while ((await work.work("track-archive", 1, () => archivePass(parts))) < MORE_TO_COPY_MS);
  await uploader.flush(day);
}

const archive = {
  /** So many days at sea are recorded. */
  async sail(days: number): Promise<void> {
    for (let hour = 0; hour < 24 * days; hour += 1) await store.putFixes(fixesOf(FIRST + hour * HOUR_MS));
  },
  /** Brings the next one into the account. `longestMs`: 0 where no task took 50 ms. `again`: what a second pass sent. */
  async bring(): Promise<{ readonly longestMs: number; readonly bytes: number; readonly again: number }> {
    const start = FIRST + rows.length * DAY_MS;
    const day = { id: `day ${rows.length}`, start, end: start + DAY_MS - 1, owner: "ann", vessel: VESSEL };
    rows.push(day);
    uploader.rowsChanged();
    longestMs = 0;
    const before = uploader.stats.bytes;
    await bringAll(day);
    const { bytes } = uploader.stats;
    await bringAll(day);
    return { longestMs, bytes: bytes - before, again: uploader.stats.bytes - bytes };
  },
};
declare global {
  interface Window {
    archive: typeof archive;
  }
}
window.archive = archive;
