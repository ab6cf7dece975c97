// A watch that is gone though nobody ended it: its host's own alarm, which chimes until somebody answers.
import { t } from "../i18n/index.ts";
import { isFiniteNumber } from "../numbers.ts";
import type { CoreInput } from "../watch/input.ts";
import { batteryCharging } from "../watch/power/battery.ts";
import { made, type PresentedAlarm } from "../watch/present/alarmKinds.ts";
import { DEADMAN } from "../watch/present/deadman.ts";
import type { CoreOutput, WatchState } from "../watch/watchState.ts";
import type { LeftWatch, SetWatches } from "./hostMessages.ts";
import type { StoreDamage } from "./hostStore.ts";

export const LOST_CHIME_EVERY_MS = 10_000;

const ALARMS = {
  /** The host before this one watched. */
  ended: () => DEADMAN.alarm,
  /** The store is damaged, and says nothing of a watch. */
  damaged: () => made("anchor-stall", t("core.restart.unknownTitle"), t("core.restart.unknownBoot")),
} as const satisfies Record<string, () => PresentedAlarm>;

export class LostWatch {
  private readonly why: keyof typeof ALARMS;
  /** Nothing but an anchor watch stands in for one. */
  readonly wasAnchor: boolean;
  private chimes = true;
  private isShown = false;

  constructor(why: keyof typeof ALARMS, wasAnchor: boolean) {
    this.why = why;
    this.wasAnchor = wasAnchor;
  }

  /** The next output chimes again. */
  remind(): void {
    this.chimes = true;
  }

  /** The core's output, with this alarm while none of its own sounds. */
  over(output: CoreOutput): CoreOutput {
    this.isShown = output.sound === null;
    if (!this.isShown) return output;
    const sound = this.chimes ? DEADMAN.sound : null;
    this.chimes = false;
    return { ...output, alarm: ALARMS[this.why](), sound };
  }

  /** Silence answers what is shown: behind a louder alarm this one was not seen. */
  isAnsweredBy({ kind, cmd }: CoreInput): boolean {
    return this.isShown && kind === "command" && cmd?.type === "anchor.silence";
  }

  /** It was not lost after all, or somebody has set another one. */
  isBack({ watching, anchor }: SetWatches): boolean {
    return this.wasAnchor ? anchor : watching;
  }
}

const LAST_PERCENT = 1;

/** Whether the device is about to go out, and the watch with it. */
export const isEmpty = (battery: CoreInput): boolean =>
  isFiniteNumber(battery.pct) && Math.round(battery.pct) <= LAST_PERCENT && !batteryCharging(battery);

/** What a host begins with that may lack a watch. `left`: nothing where none is known to have run before it. */
export function lostBefore(left: LeftWatch | undefined, damage: StoreDamage | null): LostWatch | undefined {
  if (left?.watching) return new LostWatch("ended", left.anchor);
  return left === undefined && damage?.isWatchUnknown ? new LostWatch("damaged", true) : undefined;
}

/** Whether an anchor watch or a depth alarm is set. */
export function isArmed({ armed }: WatchState): boolean {
  return Boolean(armed?.anchor || armed?.grounding || armed?.sounder);
}
