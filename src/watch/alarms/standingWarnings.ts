// Warnings that chimed once and still hold: they stay on the screen, without a sound, until somebody answers them.
import { asText, recordsOf } from "../../json.ts";
import { type AlarmKind, isAlarmKind, made, type PresentedAlarm } from "../present/alarmKinds.ts";

const CAUSES = ["stall", "watchEnd", "dataLoss", "coreLag", "position", "sounder"] as const;

/** What a warning is about. A silent source is the boat's position or her sounder. */
export type WarningCause = (typeof CAUSES)[number];

export type CauseNow = "lasts" | "pauses" | "over";

/** Nobody has read sooner what a Silence uncovered. */
const READ_MS = 2000;

export interface StandingWarning {
  readonly cause: WarningCause;
  readonly kind: AlarmKind;
  readonly title: string;
  readonly body: string;
}

export class StandingWarnings {
  /** The newest comes last. */
  private readonly warnings = new Map<WarningCause, PresentedAlarm>();
  private shown: WarningCause | null = null;
  /** It came after the last Silence. */
  private isNews = false;
  private silencedM = Number.NEGATIVE_INFINITY;

  get isAny(): boolean {
    return this.warnings.size > 0;
  }

  /** The warning has just chimed. */
  heard(cause: WarningCause, alarm: PresentedAlarm): void {
    this.warnings.delete(cause);
    this.warnings.set(cause, alarm);
  }

  /**
   * The alarm to present: the one that sounds, or else the newest warning of a cause that lasts. What is over is
   * forgotten; a cause that pauses may come back without a chime, and its warning then does, too.
   */
  present(sounding: PresentedAlarm | null, causes: Readonly<Record<WarningCause, CauseNow>>): PresentedAlarm | null {
    for (const cause of this.warnings.keys()) if (causes[cause] === "over") this.warnings.delete(cause);
    const newest = [...this.warnings].findLast(([cause]) => causes[cause] === "lasts");
    const shown = newest && (sounding === null || sounding === newest[1]) ? newest[0] : null;
    if (shown !== this.shown) this.isNews = true;
    this.shown = shown;
    return sounding ?? newest?.[1] ?? null;
  }

  /** Anew in another language. */
  reword(anew: (cause: WarningCause, alarm: PresentedAlarm) => PresentedAlarm): void {
    for (const [cause, alarm] of this.warnings) this.warnings.set(cause, anew(cause, alarm));
  }

  /**
   * Somebody pressed Silence: that answers the warning that was shown, and none that stood behind an alarm. Nor does the
   * next press of a hand that hammers answer what the first uncovered.
   */
  answer(m: number): WarningCause | null {
    const { shown, isNews } = this;
    if (shown && isNews && m - this.silencedM < READ_MS) return null;
    this.silencedM = m;
    this.isNews = false;
    if (shown) this.warnings.delete(shown);
    this.shown = null;
    return shown;
  }

  /** `but`: it goes with its cause alone. */
  clear(but: WarningCause): void {
    for (const cause of this.warnings.keys()) if (cause !== but) this.warnings.delete(cause);
  }

  snapshot(): StandingWarning[] {
    return [...this.warnings].map(([cause, { kind, title, body }]) => ({ cause, kind, title, body }));
  }

  /** After a restart at once nothing chimes again that was heard: it must still be there to read. */
  restore(stored: unknown): void {
    for (const { cause, kind, title, body } of recordsOf(stored)) {
      const known = CAUSES.find((one) => one === cause);
      if (known && isAlarmKind(kind)) this.warnings.set(known, made(kind, asText(title) ?? "", asText(body) ?? ""));
    }
  }
}
