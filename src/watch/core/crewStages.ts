// The stages of the crew link: it hears the input and what was pressed, and later what this device judged.
import type { InstrumentSnapshot } from "../../nmea/reading.ts";
import type { CrewStepContext, StepClock } from "../context.ts";
import { demandOf } from "../crew/instruments/crewDemand.ts";
import { CREW_KV } from "../crew/storeKeys.ts";
import type { CoreInput } from "../input.ts";
import type { CoreState } from "./coreState.ts";
import { type AgreedAnchor, type CrewParts, NO_CREW, type StartCrew } from "./crewContracts.ts";
import { errorText } from "./guarded.ts";
import { debugCrew } from "./inputFacts.ts";
import type { CoreParts } from "./parts.ts";
import { clocked, crewed, type Stage } from "./stage.ts";
import type { StepFrame } from "./stepFrame.ts";

const RETRY_MS = 5000;
/** Whoever asks to join a crew looks at the screen for so long. The others may be out of reach for minutes. */
const JOIN_SEEN_MS = 10_000;
/** A source that told where the boat is counts for so long. */
const BOAT_FROM_MS = 30_000;

export const crewStages = {
  link: clocked(["startCrew"], (parts, step, core, c) => {
    const { input } = step;
    if (input.kind === "net" && core.crew === null) {
      const { online, internetPath, localWifiOffline, metered } = input;
      core.pendingCrewNetwork = { online, internetPath, localWifiOffline, metered };
    }
    if (!crewMayRun(core, input, c)) {
      step.crewWake = core.crewRetryM;
      return;
    }
    // A start that fails, or a store that does not answer, is no reason to be without a crew for good.
    if (core.crew === null) step.crewWake = core.crewRetryM = c.m + RETRY_MS;
    crewTry(core, step, () => {
      core.crew ??= start(parts, parts.startCrew, core, c);
      const inputs = [...unheardNetwork(core, input, c), toldInput(step, parts), ...pressed(step, c)];
      const { link, record } = core.crew;
      const { hostPower, screenOn, demand } = core;
      const appOpen = hostPower.front !== false;
      const crewId = record.now.doc?.crewId;
      link.step(c, inputs, { appOpen, demand: { ...demand, live: screenOn }, power: hostPower });
      const agreed = agreeOnAnchor(record, parts, c);
      if (input.kind === "command" && input.cmd?.type === "crew.join") core.joinAskedM = c.m;
      const isJoined = agreed !== null && record.now.doc?.crewId !== crewId;
      const isOwnDoing = input.kind === "command" || (isJoined && c.m - core.joinAskedM < JOIN_SEEN_MS);
      // Nobody is told of what they did themselves.
      if (isOwnDoing) parts.anchor.takeEnd();
      step.crewView = link.view(c);
      parts.alarms.anchorAlarm(c, parts.anchor.alarmOn);
      step.crewWake = link.viewedDue;
      step.crewRan = true;
    });
  }),

  /** A link that failed to start may do so later, and then has the anchor's change to write. */
  nobodyToShareWith: clocked([], ({ anchor, startCrew }, _, { crew, crewRetryM }) => {
    if (startCrew === null || (crew === null && crewRetryM === null)) anchor.sharedWritten();
  }),

  facts: clocked([], ({ instruments, anchor, alarms, weather }, { input, crewFacts }, _, c) => {
    crewFacts.push(...debugCrew(input));
    const facts = crewFacts.filter((fact) => instruments.takesFact(fact));
    anchor.crewFacts(c, facts);
    // A Raise of another anchor than this device watches silences nothing here.
    const meant = facts.filter((fact) => fact.kind !== "crew-raise" || anchor.isMeant(fact));
    alarms.crewFacts(c, meant);
    for (const fact of meant) {
      if (fact.kind === "crew-raise") weather.endByRaise(c, fact.at, "crew-raise");
    }
  }),

  publish: crewed([], ({ link, record, history }, step, parts, core, c) => {
    if (!step.crewRan) return;
    const { position, instruments } = parts;
    const { coreInput } = step;
    crewTry(core, step, () => {
      if (coreInput.kind === "fix") history.keepOwn(c, coreInput, position.historyVesselId, step.aboardTag);
      // In no crew there is nobody to tell, or to ask for anything.
      if (record.now.doc) tellCrew(record, step, parts, core, c);
      step.crewView = instruments.consumerCrew(link.view(c));
      step.crewWake = link.viewedDue;
    });
  }),

  sections: crewed([], ({ history, inbox }, { crewView, sections }) => {
    if (crewView) {
      sections.crew = crewView;
      sections.crewHistory = history.view();
    }
    const changes = inbox.take();
    if (changes) sections.inbox = changes;
  }),
} satisfies Record<string, Stage>;

/** The link is made on the first crew command, or in the first step of a device that had a crew before. */
function crewMayRun(core: CoreState, { kind, cmd }: CoreInput, { m }: StepClock): boolean {
  if (core.crew !== null) return true;
  if (kind === "command" && typeof cmd?.type === "string" && cmd.type.startsWith("crew.")) return true;
  if (core.crewRetryM === null || m < core.crewRetryM) return false;
  try {
    if ((core.host.kvGet(CREW_KV.self) ?? null) !== null) return true;
    core.crewRetryM = null;
  } catch {
    core.crewRetryM = m + RETRY_MS;
  }
  return false;
}

/** A link that fails the same way in every step says so once. The step goes on with the record as the link left it. */
function crewTry(core: CoreState, step: StepFrame, run: () => void): void {
  try {
    run();
  } catch (thrown) {
    const message = errorText(thrown);
    if (message !== core.crewError) step.logs.push({ kind: "crew-error", message });
    core.crewError = message;
  }
  step.crew = core.crew?.record.now ?? NO_CREW;
}

function start(
  { clock, anchor, alarms, track }: CoreParts,
  startCrew: StartCrew,
  { sessionRefresh }: CoreState,
  c: CrewStepContext,
): CrewParts {
  const watchFromCrew = (crewId: string) =>
    anchor.watchFromCrew(alarms.crewBoatSource(crewId)) || alarms.watchFromCrew(crewId);
  return startCrew(c, { clock, sessionRefresh, watchFromCrew, trackAboardAt: () => track.aboardAt });
}

/** What this device judged, and what it would like to hear. */
function tellCrew(
  record: CrewParts["record"],
  { alarmSources, positions }: StepFrame,
  parts: CoreParts,
  core: CoreState,
  c: CrewStepContext,
): void {
  const { anchor, position, swing } = parts;
  record.publishAlarm(c, {
    alarm: anchor.alarmStatus(),
    alarmSources,
    aboard: position.aboard.crewCell,
    watch: anchor.watchSpans,
    swing: swing.grids,
    battery: core.battery,
  });
  record.keepBoatTrack(c, position.ownFix !== null || positions.trackFix !== null);
  core.demand = demandOf(alarmSources, {
    tracking: parts.track.hosted(record.now.doc),
    ashore: position.aboard.view.ashore,
    trackFromBoat: position.trackFromBoat,
    boatFrom: latelyFrom(core.boatFromM, position.aboard.boatFrom, c.m),
    live: core.screenOn,
    speech: parts.speech.demandGroups,
    weather: parts.weather.armed,
    notices: parts.collision.armed || parts.hazardWatch.armed,
  });
}

/** Of two phones that lie side by side, now this one tells where the boat is and now that one. */
function latelyFrom(boatFromM: Map<string, number>, boatFrom: string | null, m: number): string[] {
  if (boatFrom !== null) boatFromM.set(boatFrom, m);
  for (const [id, toldM] of boatFromM) if (m - toldM > BOAT_FROM_MS) boatFromM.delete(id);
  return [...boatFromM.keys()];
}

function toldInput({ localInput }: StepFrame, { anchor }: CoreParts): CoreInput {
  if (localInput.kind !== "instruments") return localInput;
  return { ...localInput, snapshot: anchor.toldToCrew(localInput.snapshot as InstrumentSnapshot) };
}

/** The network fact that came before there was a link to hear it. */
function unheardNetwork(core: CoreState, { kind }: CoreInput, c: StepClock): CoreInput[] {
  const network = core.pendingCrewNetwork;
  core.pendingCrewNetwork = null;
  return network === null || kind === "net" ? [] : [{ kind: "net", ...network, ...at(c) }];
}

const pressed = (step: StepFrame, c: StepClock): CoreInput[] =>
  step.pressed.map((cmd) => ({ kind: "command", cmd, ...at(c) }));

/** The boat has one anchor. Null in no crew. */
function agreeOnAnchor(
  record: CrewParts["record"],
  { anchor, position }: CoreParts,
  c: CrewStepContext,
): AgreedAnchor | null {
  const crewId = record.now.doc?.crewId ?? null;
  anchor.crewIs(c, crewId);
  position.crewIs(crewId);
  const agreed = record.syncAnchor(c, anchor.heldAnchor);
  if (agreed === null) {
    anchor.sharedWritten();
  } else if (agreed.accepted) {
    anchor.sharedWritten();
    anchor.receiveAnchor(c, agreed);
  }
  return agreed;
}

const at = ({ t, m }: StepClock): StepClock => ({ t, m });
