// A watch that is gone though nobody ended it: its host's own alarm, which chimes until somebody answers.
import { t } from "../i18n/index.ts";
import type { CoreInput } from "../watch/input.ts";
import { made, type PresentedAlarm } from "../watch/present/alarmKinds.ts";
import { DEADMAN } from "../watch/present/deadman.ts";
import type { CoreOutput, WatchState } from "../watch/watchState.ts";

export const LOST_CHIME_EVERY_MS = 10_000;

const ALARMS = {
  /** The service before this one watched. */
  ended: () => DEADMAN.alarm,
  /** The store is damaged, and says nothing of a watch. */
  damaged: () => made("anchor-stall", t("core.restart.unknownTitle"), t("core.restart.unknownBoot")),
} as const satisfies Record<string, () => PresentedAlarm>;

export class LostWatch {
  private readonly why: keyof typeof ALARMS;
  private chimes = true;

  constructor(why: keyof typeof ALARMS) {
    this.why = why;
  }

  /** The next output chimes again. */
  remind(): void {
    this.chimes = true;
  }

  /** The core's output, with this alarm where it has none of its own. */
  over(output: CoreOutput): CoreOutput {
    if (output.alarm !== null || output.sound !== null) return output;
    const sound = this.chimes ? DEADMAN.sound : null;
    this.chimes = false;
    return { ...output, alarm: ALARMS[this.why](), sound };
  }

  isAnsweredBy({ kind, cmd }: CoreInput): boolean {
    return kind === "command" && cmd?.type === "anchor.silence";
  }
}

/** Whether an anchor watch or a depth alarm is set. */
export function isArmed({ armed }: WatchState): boolean {
  return Boolean(armed?.anchor || armed?.grounding || armed?.sounder);
}
