// What the stages of one step leave for the later ones. It begins with "nothing", so that no stage asks who ran before.
import type { InstrumentSelection } from "../../crew/crewInstrumentStore.ts";
import type { BoatPosition } from "../../position/boatPosition.ts";
import type { Evaluation } from "../alarms/alarmEvaluation.ts";
import type { AlarmSources } from "../alarms/crewFeeds.ts";
import type { DragView } from "../anchor/anchorView.ts";
import type { DragFacts } from "../anchor/anchorWatch.ts";
import type { CrewStepContext } from "../context.ts";
import type { CrewFact } from "../crew/crewFacts.ts";
import type { CrewNews } from "../crew/crewNews.ts";
import type { CrewView } from "../crew/crewView.ts";
import type { HazardBasis } from "../depth/depthFeed.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import type { Positions } from "../positionSource.ts";
import type { PresentedAlarm } from "../present/alarmKinds.ts";
import type { AlarmSound } from "../present/alarmSound.ts";
import type { CoreLogRow, CoreRequest } from "../request.ts";
import type { OpenState } from "../watchStateChanges.ts";
import type { CoreState } from "./coreState.ts";
import { type CrewNow, NO_CREW } from "./crewContracts.ts";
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

  /** As the crew's record last stood in this step; nobody else reads it there. */
  crew: CrewNow;
  /** The crew link ran in this step, without a throw. */
  crewRan: boolean;
  /** What the crew said, for this device's judges. */
  readonly crewFacts: CrewFact[];
  /** What came over the crew link for other parts. */
  readonly crewNews: CrewNews[];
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
  dragFacts: DragFacts;

  hazardBasis: HazardBasis | null;
  alarmSources: AlarmSources;

  /** The line of the notification while this device records the track. */
  trackLine: string | null;
  evaluation: Evaluation | null;
  drag: DragView | null;
  trackFixChanged: boolean;
  sound: AlarmSound | null;
  alarm: PresentedAlarm | null;

  /** When stages want the next step, on the monotonic clock. */
  readonly deadlines: (number | null)[];
  /** The sections of the state that stages fill by themselves. */
  readonly sections: Partial<OpenState>;
}

const NO_SELECTION: InstrumentSelection = { snapshot: {}, sources: {} };

const NO_DRAG: DragFacts = {
  sounding: false,
  title: "",
  body: "",
  level: 1,
  line: "",
  chimeDoubts: [],
  doubts: [],
  judged: 0,
  judgedFixAt: 0,
  boatProblem: null,
  isOwnOutside: false,
};

export function newFrame(input: CoreInput, parts: CoreParts, { host, crew }: CoreState): StepFrame {
  const { notifyRule } = parts;
  const clock = clockOf(input);
  const requests: CoreRequest[] = [];
  const logs: CoreLogRow[] = [];
  const crewFacts: CrewFact[] = [];
  const crewNews: CrewNews[] = [];
  // Written out: an object that is put together of two others takes longer than most stages.
  const context: CrewStepContext | null = clock && {
    t: clock.t,
    m: clock.m,
    z: clock.z,
    kvGet: (key) => host.kvGet(key),
    kvPut: (key, value) => host.kvPut(key, value),
    rand: (count) => Uint8Array.from(host.random(count)),
    now: () => Math.floor(parts.clock.nowOrDevice(clock.t, clock.m).gpsTime),
    request: (request) => {
      const passed = notifyRule && request.kind === "notify" ? notifyRule.apply(host, request) : request;
      if (passed) requests.push(passed);
    },
    log: (kind, fields) => {
      logs.push({ ...fields, kind });
    },
    crewFact: (fact) => {
      crewFacts.push(fact);
      requests.push({ ...fact });
    },
    crewNews: (news) => {
      crewNews.push(news);
    },
  };
  return {
    input,
    context,
    requests,
    logs,
    coreInput: input,
    localInput: input,
    pressed: [],
    crew: crew?.record.now ?? NO_CREW,
    crewRan: false,
    crewFacts,
    crewNews,
    crewView: null,
    crewWake: null,
    selection: NO_SELECTION,
    positions: { boatPosition: null, trackFix: null },
    aboardTag: null,
    sourceName: "",
    judged: null,
    dragFacts: NO_DRAG,
    hazardBasis: null,
    alarmSources: { anchor: [], grounding: [], sounder: [], weather: [] },
    trackLine: null,
    evaluation: null,
    drag: null,
    trackFixChanged: false,
    sound: null,
    alarm: null,
    deadlines: [],
    sections: {},
  };
}
