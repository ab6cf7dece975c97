// What the core itself keeps from step to step; everything else is kept by its parts.
import { asText, type JsonRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { CoreHost } from "../context.ts";
import { type CrewDemand, NO_DEMAND } from "../crew/instruments/crewDemand.ts";
import type { HostPower } from "../input.ts";
import type { BatteryFact } from "../power/battery.ts";
import type { ServiceHolds } from "../power/powerHolds.ts";
import type { TrackWatchView } from "../watchState.ts";
import { WatchStateChanges } from "../watchStateChanges.ts";
import type { CrewParts } from "./crewContracts.ts";

export interface CoreConfig {
  /** Written into every restart record; without one it is the script's own version. */
  readonly version?: string;
  /** False: the page refreshes the account's session. */
  readonly sessionRefresh?: boolean;
}

export interface CoreState {
  readonly host: CoreHost;
  readonly sessionRefresh: boolean;
  readonly changes: WatchStateChanges;

  stepCount: number;
  lastInputKind: string | null;
  lastMonotonicMs: number;
  lastWallMs: number;

  /** Made on its first use and kept for good. */
  crew: CrewParts | null;
  crewError: string | null;
  /** When the store is asked, again if need be, whether this device ever had a crew. Null: it never had one. */
  crewRetryM: number | null;
  /** The last network fact that came before there was a crew link to hear it. */
  pendingCrewNetwork: JsonRecord | null;
  /** When this device's user last asked to join a crew. */
  joinAskedM: number;
  /** What the armed alarms ask of the crew, as worked out at the end of the last step. */
  demand: CrewDemand;
  /** When each source last told where the boat is. */
  readonly boatFromM: Map<string, number>;

  /** No word from the host counts as on. */
  screenOn: boolean;
  screenOnAtM: number;
  swingWatchedM: number;

  battery: BatteryFact | null;
  hostPower: HostPower;
  /** The running record's text as last written. */
  runningKey: string | null;

  wifi: string | null;
  cpu: boolean;
  fullTracking: string | null;
  service: ServiceHolds | null;
  restSinceM: number | null;
  /** The service's last word on whether it runs for a vessel. */
  vesselRuns: boolean | null;

  /** Something of the core's own that belongs to the restart record changed. */
  dirty: boolean;

  boatPublishWake: number | null;
  trackFixKey: string;
  /** The saved areas' block asks last sent. */
  asksSaid: object | null;
  deadmanKey: string;
  /** The track's section as last shown, and what it was made of. */
  trackShown: { readonly view: object; readonly section: TrackWatchView } | null;
  /** The first output tells which parts this core lacks. */
  lackSaid: boolean;
}

export function newCoreState(config: CoreConfig, saved: JsonRecord, host: CoreHost): CoreState {
  return {
    host,
    sessionRefresh: config.sessionRefresh !== false,
    changes: new WatchStateChanges(),
    stepCount: isFiniteNumber(saved.stepCount) ? saved.stepCount : 0,
    lastInputKind: asText(saved.lastInputKind),
    lastMonotonicMs: isFiniteNumber(saved.lastMonotonicMs) ? saved.lastMonotonicMs : 0,
    lastWallMs: 0,
    crew: null,
    crewError: null,
    crewRetryM: Number.NEGATIVE_INFINITY,
    pendingCrewNetwork: null,
    joinAskedM: Number.NEGATIVE_INFINITY,
    demand: NO_DEMAND,
    boatFromM: new Map(),
    screenOn: true,
    screenOnAtM: Number.NEGATIVE_INFINITY,
    swingWatchedM: Number.NEGATIVE_INFINITY,
    battery: null,
    hostPower: {},
    runningKey: null,
    wifi: null,
    cpu: false,
    fullTracking: null,
    service: null,
    restSinceM: null,
    vesselRuns: typeof saved.vesselRuns === "boolean" ? saved.vesselRuns : null,
    dirty: false,
    boatPublishWake: null,
    trackFixKey: "",
    asksSaid: null,
    deadmanKey: "",
    trackShown: null,
    lackSaid: false,
  };
}
