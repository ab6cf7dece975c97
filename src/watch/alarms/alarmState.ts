// What the alarms of the watch know from step to step, and the questions that all of them ask of it.
import { asText, isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { StepClock } from "../context.ts";
import type { DepthFeed } from "../depth/depthFeed.ts";
import type { CoreLogRow, CoreRequest } from "../request.ts";
import { type ArmedWatch, NO_WATCH } from "./armedWatch.ts";
import { type InstrumentSources, NO_FEEDS } from "./crewFeeds.ts";
import { DataLoss } from "./dataLoss.ts";
import { CoreLag, StorageFailures } from "./hostTrouble.ts";
import { SourceSilence, StallEpisode, type StallKind, type Steadiness, WatchLiveness } from "./liveness.ts";
import { StandingWarnings } from "./standingWarnings.ts";
import { ToldDoubts } from "./toldDoubts.ts";
import { VoiceLockout } from "./voiceLockout.ts";

/** The weather warning as it sounds. */
export interface SoundedWeather {
  readonly sounding: boolean;
  readonly text: string;
  readonly status: string | null;
  /** Wall ms. */
  readonly since: number;
  /** A Raise or a Silence ended this sounding. */
  readonly ended: boolean;
}

const NO_WEATHER: SoundedWeather = { sounding: false, text: "", status: null, since: 0, ended: false };

export function readWeatherAlarm(stored: unknown): SoundedWeather {
  if (!isRecord(stored)) return NO_WEATHER;
  return {
    sounding: stored.sounding === true,
    text: asText(stored.text) ?? "",
    status: asText(stored.status),
    since: isFiniteNumber(stored.since) ? stored.since : 0,
    ended: stored.ended === true,
  };
}

export interface WatchEndWarning {
  readonly title: string;
  readonly line: string;
  /** It stands until it is answered, or another watch goes on. */
  readonly stays: boolean;
  /** Its chime was not heard yet. */
  readonly owed: boolean;
}

export interface AlarmState {
  watch: ArmedWatch;
  anchorAlarmOn: boolean;
  feeds: InstrumentSources;
  weather: SoundedWeather;

  readonly anchorLive: WatchLiveness;
  readonly groundLive: WatchLiveness;
  /** Of the anchor alarm's remote position source. */
  readonly source: SourceSilence;
  readonly sounderSilence: SourceSilence;
  /** Why the source is doubtful. */
  readonly doubtsTold: ToldDoubts;
  readonly stall: StallEpisode;
  stallSinceWall: number;
  loggedStall: StallKind;
  /** The anchor watch's own, which may hide behind the grounding watch's. */
  loggedAnchorStall: StallKind;

  /** An anchor watch that people here relied on has ended. */
  watchEnd: WatchEndWarning | null;
  readonly standing: StandingWarnings;
  readonly voice: VoiceLockout;
  readonly loss: DataLoss;
  readonly lag: CoreLag;
  readonly storage: StorageFailures;
  /** The line of the notification while this device records the track. */
  recordLine: string | null;

  /** Something that a restart needs changed. */
  dirty: boolean;
  logs: CoreLogRow[];
  requests: CoreRequest[];
}

/** Beyond its range a sounder finds the bottom now and then: its silence is worth no chime. */
const SOUNDINGS: Steadiness = { steadyMs: 60_000, gapMs: 10_000, isForEach: true };

export const newAlarmState = (anchorAlarmOn: boolean): AlarmState => ({
  watch: NO_WATCH,
  anchorAlarmOn,
  feeds: NO_FEEDS,
  weather: NO_WEATHER,
  anchorLive: new WatchLiveness(),
  groundLive: new WatchLiveness(),
  source: new SourceSilence(),
  sounderSilence: new SourceSilence(SOUNDINGS),
  doubtsTold: new ToldDoubts(),
  stall: new StallEpisode(),
  stallSinceWall: 0,
  loggedStall: "NONE",
  loggedAnchorStall: "NONE",
  watchEnd: null,
  standing: new StandingWarnings(),
  voice: new VoiceLockout(),
  loss: new DataLoss(),
  lag: new CoreLag(),
  storage: new StorageFailures(),
  recordLine: null,
  dirty: false,
  logs: [],
  requests: [],
});

/** The anchor watch is judged: an anchor is set, and its alarm is on. */
export const anchorOn = ({ watch, anchorAlarmOn }: AlarmState): boolean => watch.anchor && anchorAlarmOn;

/** It is judged on this device's own GPS. */
export const anchorOnOwnGps = (state: AlarmState): boolean => anchorOn(state) && state.watch.source === null;

/** The grounding watch is armed and has a boat to judge. */
export const groundWatched = ({ watch }: AlarmState, depth: DepthFeed): boolean => watch.grounding && !depth.noBoat;

/** The anchor alarm's remote source gave a position of that wall time. */
export function sourceHeard(state: AlarmState, { t, m }: StepClock, fixWallMs: number): void {
  if (!anchorOn(state) || state.watch.source === null) return;
  state.anchorLive.onFix(m);
  state.source.onFix(m, fixWallMs > 0 && fixWallMs <= t ? fixWallMs : t);
}
