// Joins the recording of positions: into this device's history, and from there into the account.
import { rpc } from "../../backend/backendClient.ts";
import { onChangedRecords } from "../../core/changedRecords.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { keepHistory } from "../../model/position/historySteps.ts";
import { OwnFixBackfill } from "../../model/tracks/ownFixBackfill.ts";
import { PhoneTrackRows } from "../../model/tracks/phoneTrackRows.ts";
import { EndedTracks, startTrackArchive } from "../../model/tracks/trackArchive.ts";
import { WATCH_TICK_MS, WatchSpanUpload } from "../../model/tracks/watchSpanUpload.ts";
import { nativeHost } from "../../platform/nativeHost.ts";
import { aloneAs } from "../../run/oneTab.ts";
import type { PageParts } from "../pageParts.ts";
import { isOnline, signedInAccount, textCell } from "./accountTracks.ts";

export function joinTrackRecords({ records, positions, crew, tracks, watch: { core } }: PageParts): void {
  const { track, store, history, ownHistory, observations, work } = records;
  const { trips, uploader, links, reads, saved, settled, vesselId } = tracks;
  const takeAccount = () => {
    links.setAccount(signedInAccount());
    // First, as only the account's own are compared. The list of its other devices waits for no store that cannot be read.
    track.setAccount(accountStore.ownerId).catch((error) => console.warn("tracks of the account:", error));
    trips.setAccount(signedInAccount());
  };
  accountStore.subscribe(takeAccount);
  accountStore.afterAccountExit(() => links.forget());
  takeAccount();
  const phoneRows =
    nativeHost &&
    new PhoneTrackRows({
      host: nativeHost,
      keep: (fixes) => ownHistory.keep(fixes),
      observed: (series) => observations.keep(series),
      mark: textCell("quillomarn:phone-track"),
    });
  crew.subscribe(({ self: { id, label, name } }) => {
    const isNew = id !== "" && id !== ownHistory.deviceId;
    ownHistory.setDevice(id === "" ? null : { id, name: label || name });
    // Positions go into the history under the device's own id.
    if (isNew) void phoneRows?.read();
  });
  document.addEventListener("visibilitychange", async () => {
    if (document.visibilityState !== "visible") return;
    if (ownHistory.deviceId !== null) await phoneRows?.read();
    // Somebody who only glances at the phone would never see the next pass.
    if (uploader.awake()) passNow();
  });
  keepHistory(positions, ownHistory, {
    vesselId,
    ashore: () => core.watchState?.aboard?.ashore ?? null,
    boatRead: (t) => uploader.boatRead(t),
  });
  observations.stored.add((batch) => uploader.observationsStored(batch));

  /** A device alone records its own track, also where the core's host does it: both go by the open one. */
  let toldOn: boolean | null = null;
  const tellCore = () => {
    const section = core.watchState?.track;
    if (!saved.isLoaded || !section || section.crew !== null) {
      toldOn = null;
      return;
    }
    const on = saved.open !== undefined;
    if (on === toldOn || on === section.record) return;
    toldOn = on;
    core.command({ type: "crew.track", on });
  };
  core.onStanding(() => {
    toldOn = null;
  });
  core.onWatchState(tellCore);
  saved.onChange(tellCore);

  const ended = new EndedTracks(trips, reads);
  track.changed.add(() => {
    void uploader.rowsChanged().then((isSent) => isSent || passNow());
    void trips.reconcile().catch((error) => console.warn("saved rows: not reconciled", error));
  });
  trips.onChange(() => void ended.paint(track.own));

  let passNow = () => {};
  // One tab does it. When that closes, the next one goes on.
  void aloneAs("quillomarn-track-archive")(() => {
    const backfill = new OwnFixBackfill(
      {
        ...{ account: signedInAccount, device: () => ownHistory.deviceId, online: isOnline, boat: vesselId, history },
        rows: () => track.own.filter(({ deleted }) => !deleted),
        counts: (from, to) => store.fixCounts(from, to),
        fixes: (from, to) => store.fixesBetween(from, to),
        keep: (fixes) => ownHistory.keep(fixes),
        settled,
      },
      textCell("quillomarn:track-backfill"),
    );
    passNow = startTrackArchive({ runner: work, history, backfill, trips, uploader });
    return new Promise(() => {});
  });
  addEventListener("online", () => {
    void trips.syncNow();
    uploader.connected();
    passNow();
  });
  addEventListener("offline", () => void trips.syncNow());
  onChangedRecords(core, ["trips"], () => trips.heard());
  onChangedRecords(core, ["track_links"], () => links.read());

  const spans = new WatchSpanUpload(
    () => {
      const { crew: view, service, track: section } = core.watchState ?? {};
      if (!view || !section) return null;
      return { selfId: view.self.id, service: service ?? null, vessel: section.vessel, watch: section.watch };
    },
    rpc,
    (isViewed) => {
      uploader.setViewed(isViewed);
      if (isViewed) passNow();
    },
  );
  // With its own period, a turn that comes a moment early would wait for the next one.
  setInterval(() => void spans.tick(), WATCH_TICK_MS / 5);
}
