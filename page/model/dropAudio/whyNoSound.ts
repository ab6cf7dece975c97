// Why this device has no sound of a moment, in words.
import { clockText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { timeHere } from "../timeHere.ts";

export interface SoundFacts {
  /** The user wants sound at some time. */
  readonly isOn: boolean;
  /** It is wanted now. */
  readonly runs: boolean;
  /** Wall ms of the oldest sound that there is. */
  readonly startedAt: number | null;
  /** The disk had no room for it. */
  readonly isLost: boolean;
}

export function whyNoSound({ isOn, runs, startedAt, isLost }: SoundFacts, at: number): string {
  if (isLost) return t("ops.audio.whyNoRoom");
  if (startedAt !== null && at < startedAt) {
    const time = clockText(timeHere(startedAt));
    return t("ops.audio.whyBegan", { time });
  }
  if (startedAt !== null) return t("ops.audio.whyGap");
  if (!isOn) return t("ops.audio.whyNever");
  return t(runs ? "ops.audio.whyNotStarted" : "ops.audio.whyOff");
}
