// What the page records of the watch: tracks, instrument observations and the alarm log; and the data that it reads for the core.
import type { JsonRecord } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import { logAlarmRow } from "../../storage/alarmLog/alarmLog.ts";
import { AnchorEvents } from "../../storage/alarmLog/anchorEvents.ts";
import { CoreBlockAnswers } from "../../storage/coreBlockAnswers.ts";
import { SourceHistoryStore } from "../../storage/history/sourceHistoryStore.ts";
import { TrackMirror } from "../../storage/tracks/trackMirror.ts";
import { TrackObservations } from "../../storage/tracks/trackObservations.ts";
import { TrackStore } from "../../storage/tracks/trackStore.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import { OwnHistory } from "../model/position/historySteps.ts";
import { TrackFollow } from "../model/position/trackFollow.ts";
import { PageWork } from "../run/pageWork.ts";

export interface PageRecords {
  readonly track: TrackMirror;
  /** What the boat's instruments said, as it is stored. */
  readonly store: TrackStore;
  readonly observations: TrackObservations;
  /** The positions of every source that this device heard. */
  readonly history: SourceHistoryStore;
  /** What this device adds to it. */
  readonly ownHistory: OwnHistory;
  /** The open track on the chart, once there is one. */
  readonly follow: TrackFollow;
  /** Long work on the page's own thread. */
  readonly work: PageWork;
}

/** What the core logs of a watch: its alarms, its pauses, what was silenced. A phone's host writes that itself. */
export function keepCoreLog(core: Pick<CoreHandle, "where" | "onHost">): void {
  if (core.where === "phone") return;
  core.onHost(({ log }) => {
    for (const { kind, t, ...data } of log) logAlarmRow(kind, "watch-core", data, isFiniteNumber(t) ? t : Date.now());
  });
}

export function keepRecords(core: CoreHandle): PageRecords {
  keepCoreLog(core);
  const store = new TrackStore();
  const track = new TrackMirror(store, new BroadcastChannel("quillomarn-tracks"));
  const observations = new TrackObservations(store);
  const anchors = new AnchorEvents(observations, (command) => core.command(command));
  const work = new PageWork();
  const history = new SourceHistoryStore(undefined, { runner: work });
  const ownHistory = new OwnHistory(history);
  const follow = new TrackFollow(track, () => core.watchState?.crew?.self.id ?? null);
  const blocks = new CoreBlockAnswers((command) => core.command(command));
  let followed: unknown;
  const sounding = { grounding: false, sounder: false };
  core.onWatchState(({ depth }) => {
    for (const alarm of ["grounding", "sounder"] as const) {
      const isSounding = depth?.[alarm].alarm ?? false;
      if (isSounding === sounding[alarm]) continue;
      sounding[alarm] = isSounding;
      observations.event({ t: Date.now(), kind: isSounding ? "alarm-sounded" : "alarm-stood-down", alarm });
    }
  });
  core.onWatchState(({ blockAsks, track: section, instruments, drag, observationBoat = {} }) => {
    blocks.answer(blockAsks);
    // The same object until something about the tracks changes.
    if (section && section !== followed) void follow.follow(section);
    followed = section;
    anchors.take(drag?.marks ?? []);
    if (instruments) observations.take(instruments as JsonRecord, drag, observationBoat);
  });
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState !== "hidden") return;
    // The page may never run again.
    track.settled().catch(() => undefined);
    void ownHistory.settled();
    void observations.flush();
  });
  return { track, store, observations, history, ownHistory, follow, work };
}
