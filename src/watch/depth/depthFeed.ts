// Feeds both depth judges from the boat's fix, the echo sounder, the tide and the charted depth window.
import type { DepthParams, GroundAlarmMode } from "../../compute/depthAlarmSettings.ts";
import type { DepthNeed, DepthWindow, DepthWindowFact } from "../../compute/depthWindowFact.ts";
import type { GroundVerdict } from "../../compute/groundingWindow.ts";
import type { InstrumentSnapshot } from "../../nmea/reading.ts";
import type { BoatPosition } from "../../ops/boatPosition.ts";
import type { TideState } from "../../tide/tideModel.ts";
import type { StepClock } from "../context.ts";
import type { CoreCommand } from "../input.ts";
import type { DepthEpisode, DepthEpisodeSnapshot, DepthEpisodeView } from "./depthEpisode.ts";

/** The core's tide. */
export interface TideAt {
  at(lon: number, lat: number, wallMs: number): TideState;
}

/** What the feed asks the alarm hub, and tells it. Times are monotonic where nothing else is said. */
export interface DepthFeedHub {
  readonly watch: { readonly grounding: boolean; readonly sounder: boolean };
  /** The armed grounding watch has a fix of that time. */
  groundFix(m: number): void;
  /** It judged one: a beat of its liveness, and of the stall episode. */
  groundBeat(m: number): void;
  /** A boat is known again, ashore or not: the grounding liveness starts afresh on this device's fixes. */
  boatKnown(m: number): void;
  /** The armed sounder watch has a depth of that time: an end of its silence, and a beat of the stall episode. */
  sounderBeat(m: number, wallMs: number): void;
  /** A new fix of the boat's GPS: the anchor's source is heard where that is "boat". */
  boatGpsHeard(c: StepClock, fixWallMs: number): void;
  /** Something that must outlive a restart changed. */
  changed(): void;
}

/** What a snapshot of the alarms keeps of the feed. */
export interface DepthFeedSnapshot {
  readonly depthGrounding: DepthEpisodeSnapshot;
  readonly depthSounder: DepthEpisodeSnapshot;
  readonly depthParams: DepthParams;
  readonly groundAlarmMode: GroundAlarmMode | null;
  readonly hazardNotices: boolean | null;
}

/** What the hazard notices judge on. */
export interface HazardBasis {
  /** Null without a live fix. */
  readonly fix: { readonly lon: number; readonly lat: number; readonly accuracy: number | null } | null;
  /** The same object until a new fix is taken. */
  readonly fixKey: object | null;
  readonly motion: {
    readonly speedMps: number | null;
    readonly headingDeg: number | null;
    readonly anchored: boolean;
    readonly underway: boolean;
  };
  readonly boat: {
    readonly draft: number;
    readonly alarmUkc: number;
    readonly groundAlarmSec: number;
    readonly tideNowM: number | null;
    readonly tideDatum: string | null;
  };
}

export type SounderGap = "no-depth" | "no-bottom" | "no-speed";

export interface DepthFeedView {
  readonly grounding: DepthEpisodeView;
  readonly sounder: DepthEpisodeView;
  readonly ground: GroundVerdict;
  readonly sounderGap: SounderGap | null;
}

export interface DepthFeed {
  readonly grounding: DepthEpisode;
  readonly sounder: DepthEpisode;
  readonly params: DepthParams;
  /** Null until a page has said one. */
  readonly groundAlarmMode: GroundAlarmMode | null;
  /** Whether a page switched them on. */
  readonly hazardNotices: boolean;
  readonly groundVerdict: GroundVerdict;
  /** Ashore with no boat known: there is nothing to judge. */
  readonly noBoat: boolean;
  /** "self", "last-known", "boat-gps:…" or a crew device's id. */
  readonly fixSource: string;
  readonly heldDepthWindow: DepthWindow | null;
  readonly collisionMotion: { readonly ve: number; readonly vn: number; readonly shown: boolean } | null;

  /** Whether the boat is inside the anchor's ring: told before everything else of a step. */
  anchorRing(inside: boolean): void;
  /** Early in every step: drops what grew too old, and judges that. */
  lapse(c: StepClock): void;
  /** The command "anchor.settings". */
  depthSettings(c: StepClock, command: CoreCommand): void;
  /** The core's tide answers otherwise than before. */
  tideResolved(c: StepClock): void;
  /** The next fix counts as new: the grounding watch was just armed. */
  forgetFixKey(): void;
  instruments(c: StepClock, snapshot: InstrumentSnapshot, judged: BoatPosition | null, noBoat: boolean): void;
  depthNeed(c: StepClock): DepthNeed | "hold" | null;
  depthWindowRead(c: StepClock, fact: DepthWindowFact | null): void;
  hazardBasis(c: StepClock): HazardBasis;
  view(c: StepClock): DepthFeedView;
  /**
   * The next monotonic time at which a judgement, an episode or the seconds shown change by themselves, or null. The
   * stall's chimes and the drag line are the hub's.
   */
  due(m: number): number | null;
  snapshot(): DepthFeedSnapshot;
  /** From the snapshot's record, unread. `sameBoot`: its monotonic times are still on this clock. */
  restore(c: StepClock, stored: unknown, sameBoot: boolean): void;
}
