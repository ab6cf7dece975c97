// The fixed order in which the stages of a step run. Each reads what those before it left in this step, and the alarms
// are asked what sounds only after every judge has been fed.
import { errorMessage } from "../../errorMessage.ts";
import { alarmStages as alarm } from "./alarmStages.ts";
import { anchorStages as anchor } from "./anchorStages.ts";
import { chatStages as chat } from "./chatStages.ts";
import type { CoreState } from "./coreState.ts";
import { crewStages as crew } from "./crewStages.ts";
import { errorText, guarded } from "./guarded.ts";
import { judgeStages as judge } from "./judgeStages.ts";
import { ownStages as own } from "./ownStages.ts";
import type { CoreParts } from "./parts.ts";
import { positionStages as position } from "./positionStages.ts";
import { socialStages as social } from "./socialStages.ts";
import type { Stage } from "./stage.ts";
import type { StepFrame } from "./stepFrame.ts";

export const STAGES: readonly Stage[] = [
  // What the core reads for itself.
  own.budget,
  own.clocks,
  own.discipline,
  own.notifyPrefs,
  own.count,
  own.swingWatch,
  own.language,
  own.screen,
  own.ownBattery,
  own.hostPower,
  own.alarmTestCommand,

  // The input reaches the instruments, the anchor watch, the alarms and the crew.
  anchor.weatherSilence,
  anchor.ingest,
  anchor.linkProblem,
  anchor.ashoreSource,
  anchor.watch,
  anchor.alarmInput,
  anchor.raise,
  chat.callPressed,
  crew.link,
  crew.nobodyToShareWith,
  chat.chat,
  chat.calls,
  position.track,
  social.follows,
  social.pushedNews,
  social.mailNotice,
  social.logUpload,
  crew.facts,

  // Where the boat is.
  position.crewForConsumers,
  position.select,
  position.barometerAnswer,
  position.barometer,
  position.land,
  position.position,
  position.tag,
  position.sourceName,
  position.judged,

  // The judges.
  judge.armed,
  judge.anchorInstruments,
  judge.depthInstruments,
  judge.tide,
  judge.depthWindow,
  position.swing,
  social.publishBoat,
  social.postsNearby,
  anchor.dragFacts,
  judge.collision,
  judge.weather,
  judge.hazardBasis,
  judge.hazards,
  judge.releaseSend,
  judge.hazardNotices,

  // The crew hears what this device judged.
  anchor.watchSpans,
  judge.alarmSources,
  crew.publish,
  judge.lowBattery,
  judge.crewWatch,

  // What sounds, and what is shown.
  alarm.watchEnd,
  alarm.trackLine,
  alarm.evaluate,
  anchor.dragView,
  alarm.powerHolds,
  judge.weatherView,
  position.trackFix,
  alarm.alarmTest,
  alarm.speech,
  alarm.rings,
  crew.sections,
];

/** The stages that a core with these parts runs. */
export const stagesFor = (parts: CoreParts): Stage[] =>
  STAGES.filter(({ needs }) => needs.every((name) => parts[name] !== null));

export function runStages(stages: readonly Stage[], parts: CoreParts, step: StepFrame, core: CoreState): void {
  const { context, logs } = step;
  for (const stage of stages) {
    if (stage.clocked && context === null) continue;
    const { guard } = stage;
    if (guard === undefined) stage.run(parts, step, core, context);
    else
      guarded(
        logs,
        guard.kind,
        () => stage.run(parts, step, core, context),
        guard.withStack ? errorText : errorMessage,
      );
  }
}
