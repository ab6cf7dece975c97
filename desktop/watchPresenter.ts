// Applies what the service reports of the watch: sound, window, notification and sleep. Sounds for a service that is dead.
import type { GuardFrame, WatchStatus } from "../src/coreHost/hostMessages.ts";
import { DeadCoreGuard } from "../src/watch/host/guards.ts";
import { GUARDS } from "../src/watch/host/guardTimings.ts";
import type { AlarmKind, PresentedAlarm } from "../src/watch/present/alarmKinds.ts";
import { DEADMAN } from "../src/watch/present/deadman.ts";
import type { AlarmPlayer } from "./alarmPlayer.ts";
import type { DesktopShell, ShellWindow, ShownNote } from "./shell/desktopShell.ts";
import type { WatchHindrances } from "./watchHindrances.ts";

export interface WatchOptions {
  readonly shell: Pick<DesktopShell, "notify" | "blockSleep">;
  readonly player: Pick<AlarmPlayer, "present" | "stop">;
  readonly hindrances: Pick<WatchHindrances, "watch" | "systemDoes">;
  /** Nothing while there is none. */
  readonly window: () => Pick<ShellWindow, "show" | "keepAbove" | "flash"> | undefined;
  readonly silenceCore: () => void;
  /** Ends a service that hangs: another one takes its place. */
  readonly endService: () => void;
  readonly busyChanged: () => void;
  readonly log: (message: string) => void;
  /** The service's monotonic clock. */
  readonly now: () => number;
}

/** A service without any word for this long while a watch is set hangs: it judges at least every few seconds. */
const HUNG_MS = 60_000;
const SHORTCUT_SHOWN = process.platform === "darwin" ? "⌘⌥S" : "Ctrl+Alt+S";

export class WatchPresenter {
  isArmed = false;
  isAlarming = false;
  private readonly options: WatchOptions;
  /** One that stands on the screen may be silent by now. */
  private isSounding = false;
  private alarmKind: AlarmKind | undefined;
  /** The kind of alarm that was silenced here. It stays silent while it is up. */
  private cut: AlarmKind | undefined;
  private allowSleep: (() => void) | undefined;
  private alarmNote: ShownNote | null = null;
  private readonly guard = new DeadCoreGuard<GuardFrame>();
  private isGuardPresenting = false;
  /** A watch is set, or was lost and nobody has answered. */
  isWatching = false;
  private polledAt: number;

  constructor(options: WatchOptions) {
    this.options = options;
    this.polledAt = options.now();
  }

  get busy(): boolean {
    return this.isArmed || this.isAlarming;
  }

  setWatch({ armed, alarm, sound }: WatchStatus): void {
    const { player, busyChanged, log } = this.options;
    this.holdAwake(armed || this.isWatching);
    this.isArmed = armed;
    if (alarm?.kind !== this.cut) this.cut = undefined;
    this.alarmKind = alarm?.kind;
    player.present(this.cut ? null : sound);
    const begins = alarm !== null && (!this.isAlarming || (sound !== null && !this.isSounding));
    if (this.isAlarming && (begins || !alarm)) this.release();
    if (begins) {
      log(`alarm sounding: ${alarm.title}`);
      this.bringForward(alarm);
    }
    this.isAlarming = alarm !== null;
    this.isSounding = sound !== null;
    busyChanged();
  }

  /** Whatever window has the keyboard. */
  silenceAlarm(): void {
    this.options.log("silence pressed in the shell");
    this.cut = this.alarmKind;
    this.options.player.stop();
    this.options.silenceCore();
  }

  heardFromCore(frame: GuardFrame): void {
    this.guard.answered(frame, this.options.now());
    this.isWatching = frame.deadman?.watching ?? this.isWatching;
    if (!this.isGuardPresenting) return;
    this.isGuardPresenting = false;
    this.present(frame);
  }

  /** A watch was set before this process began: a service that never speaks is heard too. */
  goOn(): void {
    const deadman = { ...DEADMAN, watching: true, armed: true };
    this.heardFromCore({ deadman, alarm: null, sound: null, watchLine: "" });
  }

  /** Another service runs in the place of one that ended. */
  serviceReplaced(): void {
    this.guard.replaced(this.options.now());
  }

  startGuard(): void {
    setInterval(() => this.pollCoreGuard(), GUARDS.pollMs).unref();
  }

  pollCoreGuard(): void {
    const now = this.options.now();
    // A process that was frozen itself has not read yet what the service said meanwhile.
    if (now - this.polledAt > 2 * GUARDS.pollMs) this.guard.resumed(now);
    this.polledAt = now;
    if (this.guard.speechlessMs(now) > HUNG_MS) this.options.endService();
    this.presentGuard(this.guard.poll(now));
  }

  /** The next service could not start. It is tried again, and again. */
  serviceFailed(): void {
    this.presentGuard(this.guard.failed());
  }

  /** The system ends this process. Answers whether a watch ends with it, for which the chime is under way. */
  ended(): boolean {
    if (!this.isArmed) return false;
    this.options.log("the system ends the watch");
    this.chime();
    return true;
  }

  /** The system sleeps in spite of the watch. A siren goes on once it wakes: no chime takes its place. */
  sleeps(): void {
    if (!this.isArmed) return;
    this.options.log("the system sleeps: nobody watches until it wakes");
    if (!this.isSounding || this.cut !== undefined) this.chime();
  }

  private chime(): void {
    this.options.player.present({ ...DEADMAN.sound, outM: this.options.now() });
  }

  private presentGuard(frame: GuardFrame | null): void {
    if (!frame) return;
    this.isGuardPresenting = true;
    this.present(frame);
  }

  private present({ alarm, sound }: GuardFrame): void {
    const timed = sound && { ...sound, outM: this.options.now() };
    this.setWatch({ armed: this.isWatching, alarm, sound: timed });
  }

  private holdAwake(armed: boolean): void {
    const { shell, hindrances, log } = this.options;
    if (armed && !this.allowSleep) {
      hindrances.watch(true);
      this.allowSleep = shell.blockSleep((found) => hindrances.systemDoes(found));
      log("anchor watch set: keeping the computer awake");
    } else if (!armed && this.allowSleep) {
      this.allowSleep();
      this.allowSleep = undefined;
      hindrances.watch(false);
      log("anchor watch ended: the computer may sleep");
    }
  }

  private bringForward({ title, body, silenceKey }: PresentedAlarm): void {
    const { shell, window } = this.options;
    const text = `${body}\n${silenceKey}${SHORTCUT_SHOWN}`;
    this.alarmNote = shell.notify({ title, body: text, urgency: "critical", silent: true });
    this.alarmNote?.on("click", () => window()?.show());
    window()?.show();
    window()?.keepAbove(true);
    window()?.flash(true);
  }

  private release(): void {
    this.alarmNote?.close();
    this.alarmNote = null;
    this.options.window()?.flash(false);
    this.options.window()?.keepAbove(false);
  }
}
