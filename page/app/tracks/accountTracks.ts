// What the page knows of the account's tracks: their records, their positions, and what brings them into the account.
import { CHUNK_MS } from "../../../src/track/trackFix.ts";
import { backendClient, rpc } from "../../backend/backendClient.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { outbox } from "../../model/outbox/outbox.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import { SavedTracks } from "../../model/tracks/savedTracks.ts";
import { TrackLinks } from "../../model/tracks/trackLinks.ts";
import { TrackReads } from "../../model/tracks/trackReads.ts";
import { trackRecordBackend } from "../../model/tracks/trackRecordBackend.ts";
import { TrackUploader } from "../../model/tracks/trackUploader.ts";
import { TripRecordsSync } from "../../model/tracks/tripRecordsSync.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { aloneAs } from "../../run/oneTab.ts";
import type { PageRecords } from "../pageRecords.ts";
import { pageTrails } from "./pageTrails.ts";

export interface AccountTracks {
  readonly saved: SavedTracks;
  readonly links: TrackLinks;
  readonly reads: TrackReads;
  readonly trips: TripRecordsSync;
  readonly uploader: TrackUploader;
  /** What was recorded so far is stored. */
  readonly settled: () => Promise<unknown>;
  /** The vessel that this device is on, if any. */
  readonly vesselId: () => string | null;
}

export const signedInAccount = (): string | null => accountStore.snapshot.user?.id ?? null;
export const isOnline = (): boolean => navigator.onLine;

/** A small text of this device's own. */
export const textCell = (key: string) => ({
  get: () => deviceTexts.getItem(key),
  set: (text: string) => deviceTexts.setItem(key, text),
});

export function accountTracksOf(records: PageRecords, settings: PageSettings, core: CoreHandle): AccountTracks {
  const { track, store, history, ownHistory, work, observations } = records;
  let isLoaded = false;
  void track.loaded.then(() => {
    isLoaded = true;
  });
  // The page's own choice follows the crew's vessel a little later.
  const vesselId = () => core.watchState?.track?.vessel ?? settings.vessels.active?.id ?? null;
  const device = () => ownHistory.deviceId;
  const settled = () => Promise.all([track.settled().catch(() => undefined), ownHistory.settled()]);
  const reads = new TrackReads({ trail: pageTrails, client: backendClient, settled, runner: work });
  const trips = new TripRecordsSync(
    {
      device,
      loaded: () => isLoaded,
      metas: () => track.own,
      isEmpty: async ({ start, end }) => {
        const to = end ?? Date.now();
        const until = Math.min(to, start + PROBED_MS);
        // Most have one at once: nobody unpacks hours of positions to know it.
        for (let from = start; from <= until; from += CHUNK_MS) {
          if ((await store.countFixes(from, Math.min(until, from + CHUNK_MS - 1))) > 0) return false;
        }
        return !(await history.digests(start)).some((chunk) => chunk.start <= to);
      },
      apply: (metas) => track.replaceTracks(metas, []),
    },
    { client: backendClient, online: isOnline },
  );
  const uploader = new TrackUploader(
    {
      ...{ account: signedInAccount, device, online: isOnline, loaded: () => isLoaded, store: history },
      rows: () => track.own.filter(({ deleted, owner }) => !deleted && owner === signedInAccount()),
      observations: (from, limit) => store.observationChunksFrom(from, limit),
      settled: () => Promise.all([settled(), observations.observationsIdle()]),
      alone: aloneAs("quillomarn-track-upload"),
    },
    trackRecordBackend({ rpc }),
    textCell("quillomarn:track-upload"),
  );
  const saved = new SavedTracks({
    ...{ mirror: track, history: ownHistory, trips, reads, vesselId },
    isInCrew: () => Boolean(core.watchState?.crew?.crew),
    command: (command) => core.command(command),
  });
  const links = new TrackLinks(outbox, deviceTexts, async (row) => {
    if (!isOnline()) return false;
    await trips.sendAll();
    // Another device's track is there already, as far as it was sent.
    return trips.status === "synced" && (row.remote !== undefined || (await uploader.flush(row)));
  });
  return { saved, links, reads, trips, uploader, settled, vesselId };
}

/** A track without a position in its first hours gets its record with a later one. */
const PROBED_MS = 2 * 3_600_000;
