// Warnings that chimed once and still hold: they stay on the screen, without a sound, until somebody answers them.
import type { PresentedAlarm } from "../present/alarmKinds.ts";
import type { HeardWarning } from "../present/arbitrate.ts";

/** What a warning is about. A silent source is the boat's position or her sounder. */
export type WarningCause = Exclude<HeardWarning, "source"> | "position" | "sounder";

export class StandingWarnings {
  /** The newest comes last. */
  private readonly warnings = new Map<WarningCause, PresentedAlarm>();
  private shown: WarningCause | null = null;

  /** The warning has just chimed. */
  heard(cause: WarningCause, alarm: PresentedAlarm): void {
    this.warnings.delete(cause);
    this.warnings.set(cause, alarm);
  }

  /**
   * The alarm to present: the one that sounds, or else the newest warning of a cause that lasts. The others are
   * forgotten.
   */
  present(sounding: PresentedAlarm | null, lasts: Readonly<Record<WarningCause, boolean>>): PresentedAlarm | null {
    for (const cause of this.warnings.keys()) if (!lasts[cause]) this.warnings.delete(cause);
    const newest = [...this.warnings].at(-1);
    this.shown = newest && (sounding === null || sounding === newest[1]) ? newest[0] : null;
    return sounding ?? newest?.[1] ?? null;
  }

  /** Anew in another language. */
  reword(anew: (cause: WarningCause, alarm: PresentedAlarm) => PresentedAlarm): void {
    for (const [cause, alarm] of this.warnings) this.warnings.set(cause, anew(cause, alarm));
  }

  /** Somebody pressed Silence: that answers the warning that was shown, and none that stood behind an alarm. */
  answer(): WarningCause | null {
    const { shown } = this;
    if (shown) this.warnings.delete(shown);
    this.shown = null;
    return shown;
  }

  /** `but`: it goes with its cause alone. */
  clear(but: WarningCause): void {
    for (const cause of this.warnings.keys()) if (cause !== but) this.warnings.delete(cause);
  }
}
