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
import { ALWAYS_DUE_PARTS, type CoreParts, DUE_PARTS, KEPT_PARTS } from "./parts.ts";
import type { StepFrame } from "./stepFrame.ts";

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
    utcAheadMs: parts.tide.utcAheadMs,
    stepCount: core.stepCount,
    lastInputKind: core.lastInputKind,
    lastMonotonicMs: core.lastMonotonicMs,
    ...(c && { depth: alarms.depthView(c) }),
    alarmSources: step.alarmSources,
    holds: holds(core, gpsHold(core.hostPower)),
    ...(drag?.anchor && { anchorAlarmOn: anchor.alarmOn }),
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
  if (evaluation === null) return { sourceStatus: null, watchLine: "", notes: [], liveness: null };
  const { sourceStatus, watchLine, notes, liveness } = evaluation.presented;
  const { stall, watch, statusLine } = liveness;
  return { sourceStatus, watchLine, notes, liveness: { stall, watch, statusLine } };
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

/** Every part is asked in every step, also after one that has changed: what it tells now it does not tell again. */
function takePersist(parts: CoreParts, core: CoreState): Persist {
  const told: readonly Persist[] = KEPT_PARTS.map((name) => parts[name].takePersist());
  const { dirty } = core;
  core.dirty = false;
  return dirty || told.includes("durable") ? "durable" : told.includes("lazy") && "lazy";
}

/** The earliest deadline of all parts and stages. */
function wakeAt(parts: CoreParts, step: StepFrame, core: CoreState): number | null {
  const { context: c } = step;
  return (
    earliest(
      wakeFromCommand(step.input),
      step.crewWake,
      core.boatPublishWake,
      ...step.deadlines,
      ...ALWAYS_DUE_PARTS.map((name) => parts[name]?.due()),
      ...(c === null ? [] : DUE_PARTS.map((name) => parts[name].due(c))),
    ) ?? null
  );
}
