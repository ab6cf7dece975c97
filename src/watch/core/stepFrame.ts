// What the stages of one step leave for the later ones. It begins with "nothing", so that no stage asks who ran before.
import type { InstrumentSelection } from "../../crew/crewInstrumentStore.ts";
import type { BoatPosition } from "../../ops/boatPosition.ts";
import type { Evaluation } from "../alarms/alarmEvaluation.ts";
import type { ArmedSection } from "../alarms/armedWatch.ts";
import type { AlarmSources } from "../alarms/crewFeeds.ts";
import type { DragFacts } from "../anchor/anchorAlarm.ts";
import type { DragView } from "../anchor/anchorView.ts";
import type { CollisionView } from "../collision/coreCollision.ts";
import type { CrewStepContext, IoContext } from "../context.ts";
import type { CrewView } from "../crew/crewView.ts";
import type { HazardBasis } from "../depth/depthFeed.ts";
import type { HazardView } from "../hazardNotice/hazardWatch.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import type { Positions } from "../positionSource.ts";
import type { LowBatteryView } from "../power/lowBattery.ts";
import type { PresentedAlarm } from "../present/alarmKinds.ts";
import type { AlarmSound } from "../present/alarmSound.ts";
import type { CoreLogRow, CoreRequest } from "../request.ts";
import type { CallsSection } from "../watchState.ts";
import type { WeatherView } from "../weather/weatherCore.ts";
import type { CoreState } from "./coreState.ts";
import { clockOf } from "./inputFacts.ts";
import type { CoreParts } from "./parts.ts";

export interface StepFrame {
  readonly input: CoreInput;
  /** The clock with the store, requests, rows and random bytes; null when the input lacks one of its times. */
  readonly context: CrewStepContext | null;
  readonly requests: CoreRequest[];
  readonly logs: CoreLogRow[];

  /** The input with this device's own weather silences in an "anchor.silence" command. */
  coreInput: CoreInput;
  /** The same with this device's own readings in place of raw instrument data: what the crew link shares. */
  localInput: CoreInput;
  /** The crew commands that the anchor watch pressed. */
  pressed: readonly CoreCommand[];

  /** The crew link's context; null unless the link ran in this step without a throw. */
  crewContext: CrewStepContext | null;
  crewView: CrewView | null;
  crewWake: number | null;

  selection: InstrumentSelection;
  positions: Positions;
  /** Whether this device's latest fix was aboard. */
  aboardTag: boolean | null;
  /** The anchor alarm's position source in the user's words. */
  sourceName: string;
  /** The boat position that the depth alarms judge. */
  judged: BoatPosition | null;
  armed: ArmedSection | null;
  dragFacts: DragFacts;

  hazardBasis: HazardBasis | null;
  collisionView: CollisionView | null;
  hazardView: HazardView | null;
  weatherView: WeatherView | null;
  lowBattery: LowBatteryView | null;
  alarmSources: AlarmSources;

  chat: object | null;
  calls: CallsSection | null;
  inbox: object | null;
  /** The line of the notification while this device records the track. */
  trackLine: string | null;
  evaluation: Evaluation | null;
  drag: DragView | null;
  trackFixChanged: boolean;
  sound: AlarmSound | null;
  alarm: PresentedAlarm | null;
  /** The alarm test's next deadline. */
  testDue: number | null;
}

const NO_SELECTION: InstrumentSelection = { snapshot: {}, sources: {} };

const NO_DRAG: DragFacts = {
  sounding: false,
  title: "",
  body: "",
  level: 1,
  line: "",
  judged: 0,
  judgedFixAt: 0,
  boatProblem: null,
};

export function newFrame(input: CoreInput, { notifyRule }: CoreParts, { host }: CoreState): StepFrame {
  const clock = clockOf(input);
  const requests: CoreRequest[] = [];
  const logs: CoreLogRow[] = [];
  const io: IoContext = {
    kvGet: (key) => host.kvGet(key),
    kvPut: (key, value) => host.kvPut(key, value),
    request: (request) => {
      const passed = notifyRule && request.kind === "notify" ? notifyRule.apply(host, request) : request;
      if (passed) requests.push(passed);
    },
    log: (kind, fields) => {
      logs.push({ ...fields, kind });
    },
  };
  return {
    input,
    context: clock && { ...io, ...clock, rand: (count) => Uint8Array.from(host.random(count)) },
    requests,
    logs,
    coreInput: input,
    localInput: input,
    pressed: [],
    crewContext: null,
    crewView: null,
    crewWake: null,
    selection: NO_SELECTION,
    positions: { boatPosition: null, trackFix: null },
    aboardTag: null,
    sourceName: "",
    judged: null,
    armed: null,
    dragFacts: NO_DRAG,
    hazardBasis: null,
    collisionView: null,
    hazardView: null,
    weatherView: null,
    lowBattery: null,
    alarmSources: { anchor: [], grounding: [], sounder: [], weather: [] },
    chat: null,
    calls: null,
    inbox: null,
    trackLine: null,
    evaluation: null,
    drag: null,
    trackFixChanged: false,
    sound: null,
    alarm: null,
    testDue: null,
  };
}
