// The stages that decide what sounds, once every judge has been fed, and what the host must hold for the watches.

import type { CoreState } from "./coreState.ts";
import { clocked, type Stage } from "./stage.ts";
import type { StepFrame } from "./stepFrame.ts";

export const alarmStages = {
  trackLine: clocked([], ({ track, alarms, crewRules }, step, { crew }) => {
    const doc = crew?.doc ?? null;
    const boatName = doc && (crewRules?.crewVessel(doc)?.edit.name ?? "");
    step.trackLine = track.recordingLine(doc, boatName);
    alarms?.recording(step.trackLine);
  }),

  evaluate: clocked(["alarms"], ({ alarms }, step, _, c) => {
    const evaluation = alarms.evaluate(c, step.dragFacts);
    step.requests.push(...evaluation.requests);
    step.evaluation = evaluation;
    step.sound = evaluation.presented.sound;
    step.alarm = evaluation.presented.alarm;
  }),

  powerHolds: clocked(["power"], (parts, step, core, c) => {
    const { power, track, instruments, alarms } = parts;
    const { hostPower, crew } = core;
    const onVessel = track.onBoat(crew?.doc ?? null);
    const watching = alarms?.deadmanState.watching ?? false;
    const isArmed = watching || (step.drag !== null && step.drag.anchor !== null);

    const isResting = rest(power.resting(hostPower, onVessel, isArmed), step, core, c.m);
    core.wifi = isResting
      ? null
      : power.wifiHold({
          networkInstruments: instruments.configured.network,
          localInstruments: instruments.configured.any,
          relaying: crew?.relaying ?? false,
          sources: step.alarmSources,
          crew: step.crewView,
        });
    const says = (field: string) => hostPower[field] === true;
    core.cpu =
      !isResting &&
      power.cpuHold({
        alarm: watching,
        tracking: says("tracking"),
        gps: says("gps"),
        audio: says("audio"),
        call: says("call"),
        speech: says("speech"),
        sound: says("sound"),
      });
    core.fullTracking = power.fullTrackingReason(step.alarmSources);

    const held = { ...hostPower, cameraNeedsApp: crew?.cameraNeedsApp ?? false };
    const watchLine = step.evaluation?.presented.watchLine ?? "";
    const service = power.serviceHolds(held, watchLine, isArmed, c.m, core.restSinceM, onVessel);
    core.service = service;
    if (core.vesselRuns !== null && core.vesselRuns !== service.vessel) core.vesselDirty = true;
    core.vesselRuns = service.vessel;
  }),

  /** A test is heard only while nothing real sounds. */
  alarmTest: clocked(["alarmTest"], ({ alarmTest }, step, _, c) => {
    const test = alarmTest.step(c, step.sound !== null || step.alarm !== null);
    step.requests.push(...test.requests);
    step.sound ??= test.sound;
    step.alarm ??= test.alarm;
    step.testDue = test.due;
  }),

  speech: clocked(["speech"], ({ speech }, { input, selection, sound, requests }) => {
    speech.step(input, selection.snapshot.depth ?? null, sound, requests);
  }),

  rings: clocked(["presentation"], ({ presentation }, step) => {
    step.requests = [...presentation.holdRingsUnderAlarm(step.requests, step.sound)];
  }),
} satisfies Record<string, Stage>;

/** Since when the device rests; told in the log when it changes. */
function rest(isResting: boolean, { logs }: StepFrame, core: CoreState, m: number): boolean {
  if (isResting !== (core.restSinceM !== null)) logs.push({ kind: "power-rest", on: isResting });
  core.restSinceM = isResting ? (core.restSinceM ?? m) : null;
  return isResting;
}
