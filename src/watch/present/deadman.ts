// What a host shows and plays by itself once the core has fallen silent with a watch set.
import { t } from "../../i18n/index.ts";
import { made, type PresentedAlarm, TONE_LEVEL, VIBRATION } from "./alarmKinds.ts";
import type { AlarmSound } from "./alarmSound.ts";
import { channelWords, LOST } from "./alarmWords.ts";

export interface DeadmanWords {
  readonly alarm: PresentedAlarm;
  readonly sound: AlarmSound;
  readonly watchLine: string;
  readonly lost: typeof LOST;
  readonly channels: readonly { readonly name: string; readonly desc: string }[];
}

/** The words with what the core last watched. */
export interface DeadmanRecord extends DeadmanWords {
  /** A watch is set. */
  readonly watching: boolean;
  /** One whose alarm is on. */
  readonly armed: boolean;
}

/** Above every other sound. */
const DEADMAN_PRIORITY = 2 ** 31 - 1;

/** Worded in the language of the moment in which a field is read. */
export const DEADMAN: DeadmanWords = {
  get alarm() {
    return made("anchor-stall", t("core.anchorStoppedTitle"), t("core.stall.anchor.notChecking"));
  },
  get sound(): AlarmSound {
    const { chime: level } = TONE_LEVEL;
    return { tone: "chime", level, once: true, vibrate: VIBRATION.chime, priority: DEADMAN_PRIORITY };
  },
  get watchLine() {
    return `${t("core.notWatchingOpen")}\n${t("core.stall.anchor.notChecking")}`;
  },
  get lost() {
    return { ...LOST };
  },
  get channels() {
    return channelWords();
  },
};
