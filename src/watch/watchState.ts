// What the watch core gives its host: the state it presents, the output of a step and the record for a restart.
import type { CrewSources } from "../crew/crewInstrumentStore.ts";
import type { AisSnapshot } from "../data/ais/aisTarget.ts";
import type { InstrumentSnapshot } from "../nmea/reading.ts";
import type { BoatSignalK } from "../nmea/signalk/boatSignalK.ts";
import type { AboardView } from "../position/aboard/crewAboard.ts";
import type { ArmedSection } from "./alarms/armedWatch.ts";
import type { AlarmSources } from "./alarms/crewFeeds.ts";
import type { LivenessVerdict } from "./alarms/liveness.ts";
import type { DragView } from "./anchor/anchorView.ts";
import type { BoatWatchSpan } from "./anchor/watchSpans.ts";
import type { CallsView } from "./calls/callsView.ts";
import type { ChatStateView } from "./chat/chatStateView.ts";
import type { CollisionView } from "./collision/coreCollision.ts";
import type { BlockAsk } from "./coreBlocks/blockUse.ts";
import type { AccountChanges } from "./crew/account/accountInbox.ts";
import type { BoatServiceView } from "./crew/boatLive/serviceControl.ts";
import type { CrewView } from "./crew/crewView.ts";
import type { HistoryInbox } from "./crew/history/historyRelay.ts";
import type { DepthSection } from "./depth/depthSection.ts";
import type { HazardView } from "./hazardNotice/hazardWatch.ts";
import type { CoreInput } from "./input.ts";
import type { Positions } from "./positionSource.ts";
import type { LowBatteryView } from "./power/lowBattery.ts";
import type { DeviceHolds, ServiceHolds } from "./power/powerHolds.ts";
import type { PresentedAlarm } from "./present/alarmKinds.ts";
import type { AlarmSound } from "./present/alarmSound.ts";
import type { DeadmanRecord } from "./present/deadman.ts";
import type { CoreLogRow, CoreRequest, Persist } from "./request.ts";
import type { SwingView } from "./swing/swingGrids.ts";
import type { TrackView } from "./trackState.ts";
import type { WeatherView } from "./weather/weatherCore.ts";

/** The core as a host drives it. Steps never overlap. */
export interface WatchCore {
  step(input: CoreInput): CoreOutput;
  /** The record to keep for a restart. Changes nothing. */
  snapshot(): CoreSnapshot;
}

/** The boat's track, and every armed anchor watch on whichever device it ran. */
export interface TrackWatchView extends TrackView {
  readonly watch: readonly BoatWatchSpan[];
}

/**
 * The state that the core presents, in named sections. A section is absent when its part gave none, or when it did not
 * change since it was last sent; a section that became empty is null, never undefined, or it would stay on the page.
 */
export interface WatchState {
  readonly observationBoat?: { readonly draft: number; readonly transducerDepth: number };
  /** What the server says of publishing the boat. */
  readonly service?: BoatServiceView;
  readonly version: string;
  /** GPS time at the wall time `at`. */
  readonly observationClock?: { readonly gpsTime: number; readonly uncertaintyMs: number; readonly at: number };
  /** How far UTC is ahead of this device's clock, for the tide; 0 unless that clock is hours off. */
  readonly utcAheadMs?: number;
  readonly stepCount: number;
  readonly lastInputKind: string | null;
  readonly lastMonotonicMs: number;
  readonly depth?: DepthSection;
  readonly alarmSources?: AlarmSources;
  readonly holds?: DeviceHolds;
  readonly anchorAlarmOn?: boolean;
  readonly armed?: ArmedSection;
  /** What a phone's background service holds and shows. */
  readonly foreground?: ServiceHolds;
  readonly presentation?: {
    /** The anchor watch's own GPS is silent. */
    readonly sourceStatus: { readonly line: string } | null;
    readonly watchLine: string;
    /** What of the watch line a page with a chart says nowhere else. */
    readonly notes: readonly string[];
    readonly liveness: Pick<LivenessVerdict, "stall" | "watch" | "statusLine"> | null;
  };
  readonly crew?: CrewView;
  /** Positions and texts of the crew for the page's own store. */
  readonly crewHistory?: HistoryInbox;
  readonly chat?: ChatStateView;
  readonly inbox?: AccountChanges;
  readonly calls?: CallsView | null;
  readonly instruments?: InstrumentSnapshot;
  readonly instrumentSources?: CrewSources;
  readonly aboard?: AboardView;
  readonly track?: TrackWatchView;
  /** Null while no anchor is set. */
  readonly swing?: SwingView | null;
  readonly trackFix?: Positions["trackFix"];
  /** The state of the Signal K link, or null without one. */
  readonly instrumentConnection?: BoatSignalK["state"] | null;
  readonly instrumentClockOffMs?: number | null;
  /** This device's own instruments. */
  readonly localInstruments?: InstrumentSnapshot;
  readonly localAis?: AisSnapshot | null;
  readonly drag?: DragView;
  readonly weather?: WeatherView;
  readonly hazard?: HazardView;
  readonly collision?: CollisionView;
  readonly lowBattery?: LowBatteryView;
  /** The data files that the page is asked for. */
  readonly blockAsks?: readonly BlockAsk[];
}

/** What one step returns. */
export interface CoreOutput {
  readonly state: WatchState;
  /** What a host plays and says when the core is dead; only when it changed. */
  readonly deadman?: DeadmanRecord;
  readonly sound: AlarmSound | null;
  readonly alarm: PresentedAlarm | null;
  readonly watchLine: string;
  readonly liveness: LivenessVerdict | null;
  readonly requests: readonly CoreRequest[];
  readonly log: readonly CoreLogRow[];
  readonly persist: Persist;
  /** When the core wants to be woken, in whole monotonic milliseconds. */
  readonly wakeAt: number | null;
  /** Only when bulk work is in hand: the host wakes the core for it behind every other input. */
  readonly bulk?: true;
}

/** The record that a restarted core goes on from. The crew's state is not in it: the crew keeps that in the store. */
export interface CoreSnapshot {
  readonly version: string;
  readonly stepCount: number;
  readonly lastInputKind: string | null;
  readonly lastMonotonicMs: number;
  readonly anchor?: unknown;
  readonly alarms?: unknown;
  readonly instruments?: unknown;
  readonly position?: unknown;
  readonly weather?: unknown;
  readonly track?: unknown;
  readonly collision?: unknown;
  readonly lang: string;
  readonly voice: string | null;
  readonly vesselRuns: boolean | null;
}
