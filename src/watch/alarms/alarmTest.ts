// Lets the settings try an alarm's sound: the real alarm for a few seconds, named as a test.
import { t as words } from "../../i18n/index.ts";
import { ALARM_SOUNDS, sirenLevelOf, type TestSound } from "../../sound/alarmSounds.ts";
import type { StepClock } from "../context.ts";
import type { CoreCommand } from "../input.ts";
import type { PresentedAlarm } from "../present/alarmKinds.ts";
import { type AlarmSound, noticeRequest, SMOKE_CYCLE, SPEECH_MAX_MS } from "../present/alarmSound.ts";
import { type AlarmFacts, arbitrate, NO_ALARM_FACTS } from "../present/arbitrate.ts";
import type { CoreRequest } from "../request.ts";
import { VoiceLockout } from "./voiceLockout.ts";

/** How long each sound is tried for. */
export const ALARM_TEST_MS: Readonly<Record<TestSound, number>> = {
  // Until the words of the second period begin.
  siren: SMOKE_CYCLE.periodMs + SMOKE_CYCLE.wordsAtMs,
  depth: 9000,
  weather: SPEECH_MAX_MS + 2000,
  chime: SPEECH_MAX_MS + 1000,
  hazard: 2500,
  vessel: 3000,
};

/** The depth test counts down from here. */
const DEPTH_TEST_SEC = 8;

export interface AlarmTestCommand {
  readonly type: "alarm.test";
  readonly sound: TestSound | "stop";
  /** The siren's loudness, 0 to 1. */
  readonly level?: number;
}

interface TestRun {
  readonly id: string;
  readonly sound: TestSound;
  readonly level: number;
  readonly m: number;
  readonly lockout: VoiceLockout;
}

export interface TestStep {
  readonly alarm: PresentedAlarm | null;
  readonly sound: AlarmSound | null;
  readonly requests: readonly CoreRequest[];
  readonly due: number | null;
}

const NONE: TestStep = { alarm: null, sound: null, requests: [], due: null };

export class AlarmTest {
  private run: TestRun | null = null;

  /** Any command. "alarm.test" with no sound of the list ends the test. */
  command({ m }: StepClock, command: CoreCommand): void {
    if (command.type !== "alarm.test") return;
    const sound = ALARM_SOUNDS.find((offered) => offered.sound === command.sound)?.sound;
    const level = sirenLevelOf(command.level);
    this.run = sound ? { id: `test@${m}`, sound, level, m, lockout: new VoiceLockout() } : null;
  }

  /** `real`: something sounds that is no test. */
  step({ t, m }: StepClock, real: boolean): TestStep {
    const { run } = this;
    if (!run) return NONE;
    const endM = run.m + ALARM_TEST_MS[run.sound];
    if (real || m >= endM) {
      this.run = null;
      return NONE;
    }
    if (run.sound === "hazard" || run.sound === "vessel") {
      const requests = m === run.m ? [noticeRequest(run.sound, m, run.id)] : [];
      return { ...NONE, requests, due: endM };
    }
    const facts = { ...NO_ALARM_FACTS, m, ...testFacts(run) };
    const decision = arbitrate(facts);
    const { sound } = run.lockout.voice(t, facts, decision);
    if (!decision.alarm || !sound) return NONE;
    const title = words("core.test.title", { title: decision.alarm.title });
    return {
      alarm: { ...decision.alarm, title, actions: [], silenceable: false },
      sound: { ...sound, test: run.id },
      requests: [],
      // The depth's count and beeps follow each second.
      due: run.sound === "depth" ? Math.min(endM, m + 1000) : endM,
    };
  }
}

function testFacts({ sound, level, m }: TestRun): Partial<AlarmFacts> {
  if (sound === "siren") return { drag: { title: words("core.dragTitle"), body: words("core.dragBody"), level } };
  if (sound === "weather") return { weather: { text: words("core.test.weather") } };
  if (sound === "depth") {
    const sec = DEPTH_TEST_SEC;
    return { grounding: { sec, bareSec: sec, horizonSec: sec, at: m, afloat: false } };
  }
  const kind = "APP_NOT_CHECKING";
  return { stall: { due: true, kind, watch: "anchor", fullTracking: true, plain: "", line: null } };
}
