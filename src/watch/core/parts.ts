// The parts of the watch core: made once from the last restart record, in the order in which they build on each other.
import type { JsonRecord } from "../../json.ts";
import { ObservationClock } from "../../time/observationClock.ts";
import { Alarms } from "../alarms/alarms.ts";
import { AlarmTest } from "../alarms/alarmTest.ts";
import { CrewWatch } from "../alarms/crewWatch.ts";
import { Speech } from "../alarms/speech.ts";
import { AnchorWatch } from "../anchor/anchorWatch.ts";
import { Barometer } from "../barometer.ts";
import { CoreCollision } from "../collision/coreCollision.ts";
import type { CoreHost } from "../context.ts";
import { CoreBlocks } from "../coreBlocks/coreBlocks.ts";
import { ReleaseRead } from "../coreBlocks/releaseRead.ts";
import type { CrewView } from "../crew/crewView.ts";
import { startCrewLink } from "../crew/link/crewLink.ts";
import { CoreDepth } from "../depthWindow/coreDepth.ts";
import { HazardWatch } from "../hazardNotice/hazardWatch.ts";
import { CoreHazards } from "../hazardRead/coreHazards.ts";
import { InstrumentSource } from "../instrumentSource.ts";
import { LandMap } from "../land/landMap.ts";
import { PositionSource } from "../positionSource.ts";
import { LowBattery } from "../power/lowBattery.ts";
import { BoatPublisher } from "../social/boatPublisher/boatPublisher.ts";
import { FollowNotices } from "../social/followNotices.ts";
import { BackgroundLogUpload } from "../social/logUpload/backgroundLogUpload.ts";
import { NotifyRule } from "../social/notifyRule.ts";
import { PostsNearby } from "../social/postsNearby.ts";
import { CoreSwing } from "../swing/coreSwing.ts";
import { CoreTide } from "../tide/coreTide.ts";
import { TIDE_USE } from "../tide/ownTide.ts";
import { TrackState } from "../trackState.ts";
import { WeatherCore } from "../weather/weatherCore.ts";
import type { StartCrew } from "./crewContracts.ts";
import type {
  BoatPublisherPart,
  DuePart,
  FollowNoticesPart,
  KeptPart,
  LogUploadPart,
  NotifyRulePart,
  PostsNearbyPart,
  TidePart,
} from "./partContracts.ts";

/** Null: this core lacks the part. Its stages are passed over and its sections stay out of the state. */
type MayLack<Part> = Part | null;

export type CoreParts = Readonly<ReturnType<typeof makeParts>>;

export function makeParts(saved: JsonRecord, host: CoreHost) {
  const clock = new ObservationClock();
  const anchor = new AnchorWatch(saved.anchor);
  const release = new ReleaseRead();
  const tide: TidePart = new CoreTide(host, new CoreBlocks(TIDE_USE, release, host), clock);
  const alarms = new Alarms(saved.alarms, anchor.alarmOn, tide);
  return {
    clock,
    release,
    barometer: new Barometer(),
    alarmTest: new AlarmTest(),
    hazardWatch: new HazardWatch(),
    notifyRule: new NotifyRule() as MayLack<NotifyRulePart>,
    followNotices: new FollowNotices() as MayLack<FollowNoticesPart>,
    postsNearby: new PostsNearby() as MayLack<PostsNearbyPart>,
    lowBattery: new LowBattery(),
    crewWatch: new CrewWatch(saved.crewWatch),
    boatPublisher: new BoatPublisher() as MayLack<BoatPublisherPart>,
    logUpload: new BackgroundLogUpload() as MayLack<LogUploadPart>,
    instruments: new InstrumentSource<CrewView>(clock, saved.instruments),
    position: new PositionSource(saved.position),
    anchor,
    land: new LandMap(release),
    tide,
    hazards: new CoreHazards(release, host),
    depthWindow: new CoreDepth(release, host),
    speech: new Speech(clock, host),
    alarms,
    depth: alarms.depth,
    weather: new WeatherCore(saved.weather),
    track: new TrackState(saved.track),
    swing: new CoreSwing(host),
    collision: new CoreCollision(saved.collision),
    /** Makes the crew's own parts once there is a crew to hear. */
    startCrew: startCrewLink as MayLack<StartCrew>,
  };
}

type NamesOf<Part> = {
  [Name in keyof CoreParts]: NonNullable<CoreParts[Name]> extends Part ? Name : never;
}[keyof CoreParts];

/** The parts in the restart record, in the order in which they stand there. */
export const KEPT_PARTS = [
  "anchor",
  "alarms",
  "instruments",
  "position",
  "weather",
  "track",
  "collision",
  "crewWatch",
] as const satisfies readonly NamesOf<KeptPart>[];

/** The parts that ask to be woken. */
export const DUE_PARTS = [
  "anchor",
  "weather",
  "hazardWatch",
  "depthWindow",
  "instruments",
  "track",
  "collision",
] as const satisfies readonly NamesOf<DuePart>[];

/** The same for parts whose deadlines need no clock to be told: they count in a step without one too. */
export const ALWAYS_DUE_PARTS = ["speech", "barometer", "postsNearby"] as const satisfies readonly NamesOf<{
  due(): number | null;
}>[];

/** The names of the parts that this core lacks. */
export const missingParts = (parts: CoreParts): string[] =>
  Object.entries(parts).flatMap(([name, part]) => (part === null ? [name] : []));
