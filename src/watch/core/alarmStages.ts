// The stages that decide what sounds, once every judge has been fed, and what the host must hold for the watches.
import { t } from "../../i18n/index.ts";
import type { CrewWatchWords } from "../alarms/crewWatch.ts";
import type { WatchEnd } from "../anchor/boatAnchor.ts";
import { cpuHold, fullTrackingReason, resting, serviceHolds, wifiHold } from "../power/powerHolds.ts";
import { holdRingsUnderAlarm } from "../present/alarmSound.ts";
import type { CoreState } from "./coreState.ts";
import { clocked, type Stage } from "./stage.ts";
import type { StepFrame } from "./stepFrame.ts";

/** While something is watched the core looks at least this often. */
const TICK_MS = 5000;

export const alarmStages = {
  /** Whoever sleeps by an anchor alarm must hear that it ended, also where no page is open. */
  watchEnd: clocked([], ({ anchor, crewWatch, alarms }, _, __, c) => {
    const tell = (key: string, { title, line }: CrewWatchWords, isLoud = true) => {
      c.request({ kind: "notify", key, title, body: line, thread: "" });
      // A notification alone is quiet on a phone at night.
      // Where the anchor was raised or replaced, nothing is left to be seen to.
      if (isLoud) alarms.watchEnded({ title, line, stays: key === "crew-watch" });
    };
    const end = anchor.takeEnd();
    if (end) tell("anchor-watch", endWords(end), end.wasOn);
    const others = crewWatch.takeNews();
    if (others === "over") {
      c.request({ kind: "notify-clear", key: "crew-watch" });
      alarms.watchEnded(null);
    } else if (others) tell("crew-watch", others);
  }),

  trackLine: clocked([], ({ track, alarms }, step) => {
    const { doc, vessel } = step.crew;
    const boatName = doc && (vessel?.name ?? "");
    step.trackLine = track.recordingLine(doc, boatName);
    alarms.recording(step.trackLine);
  }),

  evaluate: clocked([], ({ alarms }, step, _, c) => {
    const evaluation = alarms.evaluate(c, step.dragFacts);
    step.requests.push(...evaluation.requests);
    step.deadlines.push(evaluation.due, evaluation.ticking ? c.m + TICK_MS : null);
    step.evaluation = evaluation;
    step.sound = evaluation.presented.sound;
    step.alarm = evaluation.presented.alarm;
  }),

  powerHolds: clocked([], ({ track, instruments, alarms }, step, core, c) => {
    const { hostPower } = core;
    const link = core.crew?.link;
    const onVessel = track.onBoat(step.crew.doc);
    const { watching } = alarms.deadmanState;
    const coreAnchor = watching || (step.drag !== null && step.drag.anchor !== null);

    const isResting = rest(resting(hostPower, onVessel, coreAnchor), step, core, c.m);
    core.wifi = isResting
      ? null
      : wifiHold({
          networkInstruments: instruments.configured.network,
          localInstruments: instruments.configured.any,
          relaying: link?.relaying ?? false,
          sources: step.alarmSources,
          crew: step.crewView,
        });
    core.cpu = !isResting && cpuHold(hostPower, watching);
    core.fullTracking = fullTrackingReason(step.alarmSources);

    const held = { ...hostPower, cameraNeedsApp: link?.cameraNeedsApp ?? false };
    const watchLine = step.evaluation?.presented.watchLine ?? "";
    const { restSinceM } = core;
    const service = serviceHolds(held, { watchLine, coreAnchor, m: c.m, restSinceM, onVessel });
    core.service = service;
    if (core.vesselRuns !== null && core.vesselRuns !== service.vessel) core.dirty = true;
    core.vesselRuns = service.vessel;
  }),

  /** A test is heard only while nothing real sounds. */
  alarmTest: clocked([], ({ alarmTest }, step, _, c) => {
    const test = alarmTest.step(c, step.sound !== null);
    step.requests.push(...test.requests);
    step.sound ??= test.sound;
    step.alarm = test.alarm ?? step.alarm;
    step.deadlines.push(test.due);
  }),

  speech: clocked([], ({ speech }, { input, selection, sound, requests }) => {
    speech.step(input, selection.snapshot.depth ?? null, sound, requests);
  }),

  rings: clocked([], (_, { requests, sound }) => {
    holdRingsUnderAlarm(requests, sound);
  }),
} satisfies Record<string, Stage>;

function endWords({ why, by: name }: WatchEnd): CrewWatchWords {
  if (why === "raised") return { title: t("crewCore.anchorRaised"), line: t("crewCore.watchEnded.raised", { name }) };
  if (why === "replaced")
    return { title: t("core.anchoredAlarmOff"), line: t("crewCore.watchEnded.replaced", { name }) };
  const device = t("core.source.self");
  return { title: t("core.anchorStoppedTitle"), line: t("crewCore.refuse.gone", { device }) };
}

/** Since when the device rests; told in the log when it changes. */
function rest(isResting: boolean, { logs }: StepFrame, core: CoreState, m: number): boolean {
  if (isResting !== (core.restSinceM !== null)) logs.push({ kind: "power-rest", on: isResting });
  core.restSinceM = isResting ? (core.restSinceM ?? m) : null;
  return isResting;
}
