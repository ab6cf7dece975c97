// What the watch core gives its host: the state it presents, the output of a step and the record for a restart.
import type { InstrumentSnapshot } from "../nmea/reading.ts";
import type { AboardView } from "../ops/aboard/crewAboard.ts";
import type { ArmedSection } from "./alarms/armedWatch.ts";
import type { AlarmSources } from "./alarms/crewFeeds.ts";
import type { LivenessVerdict } from "./alarms/liveness.ts";
import type { CoreInput } from "./input.ts";
import type { LowBatteryView } from "./power/lowBattery.ts";
import type { PresentedAlarm } from "./present/alarmKinds.ts";
import type { AlarmSound } from "./present/alarmSound.ts";
import type { DeadmanRecord } from "./present/deadman.ts";
import type { CoreLogRow, CoreRequest, Persist } from "./request.ts";

/** The core as a host drives it. Steps never overlap. */
export interface WatchCore {
  step(input: CoreInput): CoreOutput;
  /** The record to keep for a restart. Changes nothing. */
  snapshot(): CoreSnapshot;
}

/** What hosts and the state's merging read of the anchor watch's view. */
export interface DragSection {
  /** The first monotonic time that the drag judge saw in this run of the core. */
  readonly boot: number;
  readonly anchor: { readonly lat: number; readonly lon: number; readonly time: number } | null;
  /** The whole watch track, sent now and then, as [longitude, latitude]. */
  readonly track?: readonly (readonly [number, number])[];
  /** The points since the whole track was last sent. */
  readonly trackTail?: readonly (readonly [number, number])[];
  /** The drag events of the step. */
  readonly events?: readonly unknown[];
  readonly judged?: number;
  readonly judgedFixAt?: number;
  readonly judgedFix?: { readonly lat: number; readonly lon: number; readonly time: number } | null;
  readonly judgedFixQuiet?: true;
}

/** What hosts read of the crew's section. */
export interface CrewSection {
  readonly call?: CrewCall | null;
}

export interface CrewCall {
  readonly id: string;
  readonly phase: "dialing" | "ringing" | "answered" | "ended";
}

/** The calls placed through the account's server. */
export interface CallsSection {
  readonly ring: { readonly id: string; readonly from: string; readonly name: string; readonly answered?: true } | null;
  /** The call whose media the page runs. */
  readonly active?: string;
}

/**
 * The state that the core presents, in named sections. A section is absent when its part gave none, or when it did not
 * change since it was last sent; a section that became empty is null, never undefined, or it would stay on the page.
 */
export interface WatchState {
  readonly observationBoat?: { readonly draft: number; readonly transducerDepth: number };
  readonly service?: unknown;
  readonly version: string;
  /** GPS time at the wall time `at`. */
  readonly observationClock?: { readonly gpsTime: number; readonly uncertaintyMs: number; readonly at: number };
  readonly stepCount: number;
  readonly lastInputKind: string | null;
  readonly lastMonotonicMs: number;
  readonly depth?: unknown;
  readonly alarmSources?: AlarmSources;
  readonly holds?: unknown;
  readonly anchorAlarmOn?: boolean;
  readonly armed?: ArmedSection;
  readonly foreground?: unknown;
  readonly presentation?: {
    /** The anchor watch's own GPS is silent. */
    readonly sourceStatus: { readonly line: string } | null;
    readonly watchLine: string;
    readonly liveness: Pick<LivenessVerdict, "stall" | "watch" | "statusLine"> | null;
  };
  readonly crew?: CrewSection;
  readonly crewHistory?: unknown;
  readonly chat?: unknown;
  readonly inbox?: unknown;
  readonly calls?: CallsSection | null;
  readonly instruments?: InstrumentSnapshot;
  readonly instrumentSources?: unknown;
  readonly aboard?: AboardView;
  readonly track?: unknown;
  readonly swing?: unknown;
  readonly trackFix?: unknown;
  /** The state of the Signal K link, or null without one. */
  readonly instrumentConnection?: unknown;
  readonly instrumentClockOffMs?: number | null;
  /** This device's own instruments. */
  readonly localInstruments?: InstrumentSnapshot;
  readonly localAis?: unknown;
  readonly drag?: DragSection;
  readonly weather?: unknown;
  readonly hazard?: unknown;
  readonly collision?: unknown;
  readonly lowBattery?: LowBatteryView;
  readonly blockAsks?: unknown;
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
