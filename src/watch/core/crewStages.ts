// The stages of the crew link: it hears the input and what was pressed, and later what this device judged.
import type { CrewStepContext, StepClock } from "../context.ts";
import type { CoreInput } from "../input.ts";
import type { CoreState } from "./coreState.ts";
import { errorText } from "./guarded.ts";
import { debugCrew } from "./inputFacts.ts";
import type { CrewLinkPart, MakeCrewLink } from "./partContracts.ts";
import type { CoreParts } from "./parts.ts";
import { always, clocked, type Stage } from "./stage.ts";
import type { StepFrame } from "./stepFrame.ts";

export const crewStages = {
  link: clocked(["makeCrewLink"], (parts, step, core, c) => {
    const { input } = step;
    if (input.kind === "net" && core.crew === null) core.pendingCrewNetwork = { online: input.online };
    if (!crewMayRun(core, input)) return;
    crewTry(core, step, () => {
      const crew = core.crew ?? startLink(parts, parts.makeCrewLink, core, c, input);
      hear(crew, step, core, c);
      agreeOnAnchor(crew, parts, c);
      step.crewView = crew.view(c);
      parts.alarms.anchorAlarm(c, parts.anchor.alarmOn);
      step.crewWake = crew.viewedDue;
      step.crewContext = c;
    });
  }),

  /** A link that failed to start may do so later, and then has the anchor's change to write. */
  nobodyToShareWith: clocked([], ({ anchor }, _, { crew, crewError }) => {
    if (crew === null && crewError === null) anchor.sharedWritten();
  }),

  facts: clocked([], ({ instruments, anchor, alarms, weather }, { input, requests }, _, c) => {
    const given = [...requests, ...debugCrew(input)];
    const facts = given.filter((fact) => instruments.takesFact(fact));
    anchor.crewFacts(c, facts);
    alarms.crewFacts(c, facts);
    for (const fact of facts) {
      if (fact.kind === "crew-raise" && Number.isFinite(fact.at)) weather.endByRaise(c, Number(fact.at), "crew-raise");
    }
  }),

  publish: clocked(["crewRules"], ({ anchor, position, swing, ...parts }, step, core) => {
    const { crew } = core;
    const { crewContext: context, coreInput, alarmSources, aboardTag } = step;
    if (crew === null || context === null) return;
    crewTry(core, step, () => {
      if (coreInput.kind === "fix") crew.keepOwnHistory(context, coreInput, position.historyVesselId, aboardTag);
      crew.publishAlarm(
        context,
        anchor.alarmStatus(),
        alarmSources,
        position.aboard.crewCell,
        anchor.watchSpans,
        swing.grids,
        core.battery,
      );
      crew.keepBoatTrack(context, position.ownFix !== null || step.positions.trackFix !== null);
      core.demand = parts.crewRules.demandOf(alarmSources, {
        tracking: parts.track.recording(crew.doc),
        ashore: position.aboard.view.ashore,
        trackFromBoat: position.trackFromBoat,
        boatFrom: position.aboard.boatFrom,
        live: core.screenOn,
        speech: parts.speech.demandGroups,
        weather: parts.weather.armed,
        notices: parts.collision.armed || parts.hazardWatch.armed,
      });
      const view = crew.view(context);
      step.crewView = parts.instruments.consumerCrew(view);
      step.crewWake = crew.viewedDue;
    });
  }),

  chat: clocked(
    ["makeCrewLink"],
    (_, step, { crew }) => {
      if (crew && step.crewContext) step.chat = crew.chatView(step.crewContext);
    },
    { kind: "chat-error" },
  ),

  calls: clocked(["makeCrewLink"], (_, step, { crew }) => {
    if (crew && step.crewContext) step.calls = crew.callsView();
  }),

  inbox: always(["makeCrewLink"], (_, step, { crew }) => {
    step.inbox = crew?.takeInboxView() ?? null;
  }),
} satisfies Record<string, Stage>;

/** The link is made on the first crew command, or in the first step of a device that had a crew before. */
function crewMayRun(core: CoreState, { kind, cmd }: CoreInput): boolean {
  if (core.crew !== null) return true;
  if (kind === "command" && typeof cmd?.type === "string" && cmd.type.startsWith("crew.")) return true;
  if (core.crewKvChecked) return false;
  core.crewKvChecked = true;
  try {
    return (core.host.kvGet("crew.self") ?? null) !== null;
  } catch {
    return false;
  }
}

/** A link that fails the same way in every step says so once. */
function crewTry(core: CoreState, { logs }: StepFrame, run: () => void): void {
  try {
    run();
  } catch (thrown) {
    const message = errorText(thrown);
    if (message !== core.crewError) logs.push({ kind: "crew-error", message });
    core.crewError = message;
  }
}

function startLink(
  { clock, anchor, alarms, track, boatPublisher }: CoreParts,
  makeCrewLink: MakeCrewLink,
  core: CoreState,
  c: CrewStepContext,
  input: CoreInput,
): CrewLinkPart {
  const watchFromCrew = (crewId: string) =>
    anchor.watchFromCrew(alarms.crewBoatSource(crewId)) || alarms.watchFromCrew(crewId);
  const crew = makeCrewLink(c, watchFromCrew, clock, core.sessionRefresh, () => track.aboardAt);
  core.crew = crew;
  crew.service = boatPublisher?.control ?? null;
  const network = core.pendingCrewNetwork;
  core.pendingCrewNetwork = null;
  if (network !== null && input.kind !== "net") crew.step(c, { kind: "net", ...network, ...at(c) });
  return crew;
}

function hear(crew: CrewLinkPart, step: StepFrame, core: CoreState, c: CrewStepContext): void {
  crew.appOpen = core.hostPower.front !== false;
  crew.setDemand(c, { ...core.demand, live: core.screenOn });
  crew.hostPower(core.hostPower);
  crew.step(c, step.localInput);
  for (const cmd of step.pressed) crew.step(c, { kind: "command", cmd, ...at(c) });
  crew.takeSessionChange(c);
}

/** The boat has one anchor: the newer of this device's and the crew's. */
function agreeOnAnchor(crew: CrewLinkPart, { anchor, position }: CoreParts, c: CrewStepContext): void {
  anchor.crewIs(c, crew.crewId);
  position.crewIs(crew.crewId);
  const agreed = crew.syncAnchor(c, anchor.sharedAnchor, anchor.anchorChanged, anchor.alarmOn);
  if (agreed === null) {
    anchor.sharedWritten();
  } else if (agreed.accepted) {
    anchor.sharedWritten();
    anchor.receiveAnchor(c, agreed.anchor, agreed.by, agreed.changedAt);
  }
}

const at = ({ t, m }: StepClock): StepClock => ({ t, m });
