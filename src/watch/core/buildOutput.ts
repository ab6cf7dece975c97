// What a step gives its host: the state, what sounds, whether the restart record must be kept, and the next wake.
import { lang } from "../../i18n/index.ts";
import type { Draft } from "../../nmea/reading.ts";
import { earliest } from "../../numbers.ts";
import { networkRequest } from "../host/net.ts";
import { type DeviceHolds, gpsHold } from "../power/powerHolds.ts";
import { DEADMAN, type DeadmanRecord } from "../present/deadman.ts";
import type { Persist } from "../request.ts";
import type { SwingView } from "../swing/swingGrids.ts";
import type { CoreOutput, TrackWatchView, WatchState } from "../watchState.ts";
import type { OpenState } from "../watchStateChanges.ts";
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
  const output: Draft<CoreOutput> = {
    state: core.changes.take(fullState(parts, step, core, version)),
    sound: step.sound,
    alarm: step.alarm,
    watchLine: evaluation?.presented.watchLine ?? "",
    liveness: evaluation?.presented.liveness ?? null,
    requests: step.requests.map(networkRequest),
    log: [...step.logs, ...(evaluation?.logs ?? []), ...parts.anchor.logRows()],
    persist: takePersist(parts, core),
    wakeAt: wakeAt(parts, step, core),
  };
  if (deadman) output.deadman = deadman;
  if (parts.release.bulk || parts.depthWindow.bulk) output.bulk = true;
  return output;
}

/** The sections of the parts that this core has. What a part has nothing to show for is null. */
function fullState(parts: CoreParts, step: StepFrame, core: CoreState, version: string): WatchState {
  const { clock, speech, boatPublisher, alarms, anchor, instruments, position } = parts;
  const { context: c, selection, drag } = step;
  const gpsNow = c && clock.now(c.m);
  const { signalK, pretendNone } = instruments;
  // Made anew in every step: an object put together of many is ten times as slow.
  const state: OpenState = {
    observationBoat: speech.boat,
    version,
    utcAheadMs: parts.tide.utcAheadMs,
    stepCount: core.stepCount,
    lastInputKind: core.lastInputKind,
    lastMonotonicMs: core.lastMonotonicMs,
    alarmSources: step.alarmSources,
    holds: holds(core, gpsHold(core.hostPower)),
    presentation: presentation(step),
    instruments: selection.snapshot,
    instrumentSources: selection.sources,
    aboard: position.aboard.view,
    track: trackSection(parts, step, core),
    instrumentConnection: signalK.current === null || pretendNone ? null : signalK.state,
    instrumentClockOffMs: c === null || pretendNone ? null : (signalK.clockOffMs(c.t) ?? null),
    localInstruments: instruments.view,
  };
  if (boatPublisher) state.service = boatPublisher.control.view(core.lastMonotonicMs);
  if (drag) state.drag = drag;
  if (drag?.anchor) state.anchorAlarmOn = anchor.alarmOn;
  if (core.service) state.foreground = core.service;
  if (step.trackFixChanged) state.trackFix = step.positions.trackFix;
  if (c) {
    const now = clock.nowOrDevice(c.t, c.m);
    state.depth = alarms.depthView(c);
    state.localAis = instruments.aisShown(now.gpsTime + now.uncertaintyMs);
    if (gpsNow) state.observationClock = { ...gpsNow, at: c.t };
    if (c.m - core.swingWatchedM < SWING_WATCH_MS) state.swing = swingSection(parts, step);
  }
  const { asks } = parts.depthWindow;
  if (asks !== core.asksSaid) state.blockAsks = core.asksSaid = asks;
  return Object.assign(state, step.sections);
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
