// What a step gives its host: the state, what sounds, whether the restart record must be kept, and the next wake.
import { lang } from "../../i18n/index.ts";
import { earliest } from "../../numbers.ts";
import { networkRequest } from "../host/net.ts";
import { type DeviceHolds, gpsHold } from "../power/powerHolds.ts";
import { DEADMAN, type DeadmanRecord } from "../present/deadman.ts";
import type { Persist } from "../request.ts";
import type { SwingView } from "../swing/swingGrids.ts";
import type { CoreOutput, TrackWatchView, WatchState } from "../watchState.ts";
import { boatWatch, sameWatch } from "./boatWatch.ts";
import type { CoreState } from "./coreState.ts";
import { wakeFromCommand } from "./inputFacts.ts";
import type { CoreParts } from "./parts.ts";
import type { StepFrame } from "./stepFrame.ts";

/** While something is watched the core looks at least this often. */
const TICK_MS = 5000;
/** For how long after a page asked the heat map of the boat's places is shown. */
const SWING_WATCH_MS = 60_000;

export function buildOutput(parts: CoreParts, step: StepFrame, core: CoreState, version: string): CoreOutput {
  const { evaluation } = step;
  const deadman = takeDeadman(parts, core);
  return {
    state: core.changes.take(fullState(parts, step, core, version)),
    ...(deadman && { deadman }),
    sound: step.sound,
    alarm: step.alarm,
    watchLine: evaluation?.presented.watchLine ?? "",
    liveness: evaluation?.presented.liveness ?? null,
    requests: step.requests.map(networkRequest),
    log: [...step.logs, ...(evaluation?.logs ?? []), ...parts.anchor.logRows()],
    persist: takePersist(parts, core),
    wakeAt: wakeAt(parts, step, core),
    ...((parts.release.bulk || parts.depthWindow.bulk) && { bulk: true }),
  };
}

/** The sections of the parts that this core has. What a part has nothing to show for is null. */
function fullState(parts: CoreParts, step: StepFrame, core: CoreState, version: string): WatchState {
  const { clock, speech, boatPublisher, alarms, anchor, instruments, position } = parts;
  const { context: c, selection, drag } = step;
  const gpsNow = c && clock.now(c.m);
  return {
    observationBoat: speech.boat,
    ...(boatPublisher && { service: boatPublisher.control.view(core.lastMonotonicMs) }),
    version,
    ...(gpsNow && { observationClock: { ...gpsNow, at: c.t } }),
    stepCount: core.stepCount,
    lastInputKind: core.lastInputKind,
    lastMonotonicMs: core.lastMonotonicMs,
    ...(c && { depth: alarms.depthView(c) }),
    alarmSources: step.alarmSources,
    holds: holds(core, gpsHold(core.hostPower)),
    ...(drag?.anchor && { anchorAlarmOn: anchor.alarmOn }),
    ...(step.armed && { armed: step.armed }),
    ...(core.service && { foreground: core.service }),
    presentation: presentation(step),
    instruments: selection.snapshot,
    instrumentSources: selection.sources,
    aboard: position.aboard.view,
    track: trackSection(parts, step, core),
    ...(c && c.m - core.swingWatchedM < SWING_WATCH_MS && { swing: swingSection(parts, step) }),
    ...(step.trackFixChanged && { trackFix: step.positions.trackFix }),
    ...instrumentSections(instruments, clock, c),
    ...(drag && { drag }),
    ...(step.weatherView && { weather: step.weatherView }),
    ...(step.hazardView && { hazard: step.hazardView }),
    ...(step.collisionView && { collision: step.collisionView }),
    ...(step.lowBattery && { lowBattery: step.lowBattery }),
    ...takeBlockAsks(parts, core),
    ...step.sections,
  };
}

const holds = ({ wifi, cpu, fullTracking }: CoreState, gps: DeviceHolds["gps"]): DeviceHolds => ({
  wifi,
  cpu,
  fullTracking,
  gps,
});

function presentation({ evaluation }: StepFrame): NonNullable<WatchState["presentation"]> {
  if (evaluation === null) return { sourceStatus: null, watchLine: "", liveness: null };
  const { sourceStatus, watchLine, liveness } = evaluation.presented;
  const { stall, watch, statusLine } = liveness;
  return { sourceStatus, watchLine, liveness: { stall, watch, statusLine } };
}

function instrumentSections(
  instruments: CoreParts["instruments"],
  clock: CoreParts["clock"],
  c: StepFrame["context"],
): Partial<WatchState> {
  const { signalK, pretendNone } = instruments;
  const now = c && clock.nowOrDevice(c.t, c.m);
  return {
    instrumentConnection: signalK.current === null || pretendNone ? null : signalK.state,
    instrumentClockOffMs: c === null || pretendNone ? null : (signalK.clockOffMs(c.t) ?? null),
    localInstruments: instruments.view,
    ...(now && { localAis: instruments.aisShown(now.gpsTime + now.uncertaintyMs) }),
  };
}

/** The same object while neither the track nor the watches changed, so that it is not made into text again. */
function trackSection(parts: CoreParts, step: StepFrame, core: CoreState): TrackWatchView {
  const { track, position, anchor, alarms } = parts;
  const { trackShown } = core;
  const { doc, vessel, selfId } = step.crew;
  const scope = core.crew?.history.scope(position.historyVesselId) ?? null;
  const watching = alarms.deadmanState.watching;
  const view = track.view(doc, vessel?.id ?? null, scope, watching, step.trackLine);
  const watch = boatWatch(anchor, doc, selfId);
  if (trackShown?.view === view && sameWatch(trackShown.section.watch, watch)) return trackShown.section;
  const section = { ...view, watch };
  core.trackShown = { view, section };
  return section;
}

const swingSection = ({ swing, anchor }: CoreParts, { crew }: StepFrame): SwingView | null =>
  swing.swingView(crew.doc, crew.selfId, anchor.sharedAnchor);

function takeBlockAsks({ depthWindow }: CoreParts, core: CoreState): Partial<WatchState> {
  if (depthWindow.asks === core.asksSaid) return {};
  core.asksSaid = depthWindow.asks;
  return { blockAsks: depthWindow.asks };
}

/** What a host plays and says once the core is dead, in the core's language; only when it changed. */
function takeDeadman({ alarms }: CoreParts, core: CoreState): DeadmanRecord | null {
  const { watching, armed } = alarms.deadmanState;
  const key = `${watching} ${armed} ${lang()}`;
  if (key === core.deadmanKey) return null;
  core.deadmanKey = key;
  return { ...DEADMAN, watching, armed };
}

/** Every holder is asked in every step, and thereby cleared: a change told now is not told again. */
export function takePersist(parts: CoreParts, core: CoreState): Persist {
  const { anchor, alarms, weather, instruments, position, track, collision } = parts;
  const told: readonly Persist[] = [
    durable(anchor.takePersist()),
    durable(alarms.takeDirty()),
    durable(weather.takeDirty()),
    instruments.ais.takeStaticsDirty() ? "lazy" : false,
    position.takeDirty(),
    track.takeDirty(),
    durable(core.langDirty),
    durable(core.vesselDirty),
    durable(instruments.dirty),
    durable(collision.dirty),
  ];
  core.langDirty = false;
  core.vesselDirty = false;
  instruments.dirty = false;
  collision.dirty = false;
  return told.includes("durable") ? "durable" : told.includes("lazy") && "lazy";
}

const durable = (changed: boolean | undefined): Persist => (changed ? "durable" : false);

/** The earliest deadline of all parts. Without a clock only those count that keep an absolute one. */
export function wakeAt(parts: CoreParts, step: StepFrame, core: CoreState): number | null {
  const { context: c, evaluation } = step;
  const deadlines: unknown[] = [
    parts.speech.due(),
    wakeFromCommand(step.input),
    step.crewWake,
    ...step.deadlines,
    core.boatPublishWake,
    parts.barometer.due(),
    evaluation?.due,
    step.testDue,
    parts.postsNearby?.due(),
  ];
  if (c !== null) {
    deadlines.push(
      parts.anchor.due(c),
      parts.weather.due(c),
      parts.hazardWatch.due(c),
      parts.depthWindow.due(c.m),
      parts.instruments.due(c),
      parts.track.due(c),
      parts.collision.due(c),
      evaluation?.ticking ? c.m + TICK_MS : null,
    );
  }
  return earliest(...deadlines) ?? null;
}
