// The parts of the watch core: made once from the last restart record, in the order in which they build on each other.
import type { JsonRecord } from "../../json.ts";
import { ObservationClock } from "../../time/observationClock.ts";
import { AnchorAlarm } from "../anchor/anchorWatch.ts";
import { Barometer } from "../barometer.ts";
import type { CoreHost } from "../context.ts";
import { InstrumentSource } from "../instrumentSource.ts";
import { PositionSource } from "../positionSource.ts";
import { CoreSwing } from "../swing/coreSwing.ts";
import { TrackState } from "../track.ts";
import type {
  AlarmsPart,
  AlarmTestPart,
  BatteryRules,
  BoatPublisherPart,
  CollisionPart,
  CrewRules,
  CrewView,
  DepthWindowPart,
  FollowNoticesPart,
  HazardReadPart,
  HazardWatchPart,
  LandMapPart,
  LogUploadPart,
  LowBatteryPart,
  MakeCrewLink,
  NotifyRulePart,
  PostsNearbyPart,
  PowerRules,
  PresentationRules,
  ReleaseReadPart,
  SocialRules,
  SpeechPart,
  TidePart,
  WeatherPart,
} from "./partContracts.ts";

/** Null: this core lacks the part. Its stages are passed over and its sections stay out of the state. */
export interface CoreParts {
  readonly clock: ObservationClock;
  readonly release: ReleaseReadPart | null;
  readonly barometer: Barometer;
  readonly alarmTest: AlarmTestPart | null;
  readonly hazardWatch: HazardWatchPart | null;
  readonly notifyRule: NotifyRulePart | null;
  readonly followNotices: FollowNoticesPart | null;
  readonly postsNearby: PostsNearbyPart | null;
  readonly lowBattery: LowBatteryPart | null;
  readonly boatPublisher: BoatPublisherPart | null;
  readonly logUpload: LogUploadPart | null;
  readonly instruments: InstrumentSource<CrewView>;
  readonly position: PositionSource;
  readonly anchor: AnchorAlarm;
  readonly land: LandMapPart | null;
  readonly tide: TidePart | null;
  readonly hazards: HazardReadPart | null;
  readonly depthWindow: DepthWindowPart | null;
  readonly speech: SpeechPart | null;
  readonly alarms: AlarmsPart | null;
  readonly weather: WeatherPart | null;
  readonly track: TrackState;
  readonly swing: CoreSwing;
  readonly collision: CollisionPart | null;
  readonly makeCrewLink: MakeCrewLink | null;

  readonly battery: BatteryRules | null;
  readonly crewRules: CrewRules | null;
  readonly power: PowerRules | null;
  readonly presentation: PresentationRules | null;
  readonly social: SocialRules | null;
}

export function makeParts(saved: JsonRecord, host: CoreHost): CoreParts {
  const clock = new ObservationClock();
  return {
    clock,
    release: null,
    barometer: new Barometer(),
    alarmTest: null,
    hazardWatch: null,
    notifyRule: null,
    followNotices: null,
    postsNearby: null,
    lowBattery: null,
    boatPublisher: null,
    logUpload: null,
    instruments: new InstrumentSource(clock, saved.instruments),
    position: new PositionSource(saved.position),
    anchor: new AnchorAlarm(saved.anchor),
    land: null,
    tide: null,
    hazards: null,
    depthWindow: null,
    speech: null,
    alarms: null,
    weather: null,
    track: new TrackState(saved.track),
    swing: new CoreSwing(host),
    collision: null,
    makeCrewLink: null,
    battery: null,
    crewRules: null,
    power: null,
    presentation: null,
    social: null,
  };
}

/** The names of the parts that this core lacks. */
export const missingParts = (parts: CoreParts): string[] =>
  Object.entries(parts).flatMap(([name, part]) => (part === null ? [name] : []));
