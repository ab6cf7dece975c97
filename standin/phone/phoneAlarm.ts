// What a phone sounds and shows: of the core's words those that the guard lets through, and its own when the core is lost.
import { asText, isRecord, type JsonRecord, recordOf } from "../../src/json.ts";
import { GUARDS } from "../../src/watch/host/guardTimings.ts";
import type { HostClock } from "../../src/watch/host/shell/hostClock.ts";
import type { AlarmSound } from "../../src/watch/present/alarmSound.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";

/** A tone that plays once is not cut short by an output that has none. */
const ONCE_MS = 8000;
/** The word of a new engine counts only once it has lived for so long: it may end as well. */
const PROVEN_MS = GUARDS.staleMs;

/** A warning that was heard stays to be read: what was cut must end all the same, or the next of its kind is mute. */
const soundingKind = (output: Pick<CoreOutput, "alarm" | "sound"> | undefined) =>
  (output?.sound && output.alarm?.kind) ?? null;

export interface PhoneAlarmOptions {
  /** The watch-loss guard. */
  readonly guard: (request: JsonRecord) => JsonRecord;
  readonly clock: HostClock;
  readonly say: (words: string) => void;
  /** For a core that never left any: a title and a text about what was watched. */
  readonly lostWords: () => JsonRecord;
}

export class PhoneAlarm {
  /** The tone that sounds, or the empty text. */
  sounds = "";
  /** A notice has rung for the watches that stopped with a restart. */
  toldStopped = false;
  private readonly options: PhoneAlarmOptions;
  private last: Pick<CoreOutput, "alarm" | "sound" | "watchLine"> | undefined;
  /** What the guard was told of it. */
  private told: JsonRecord = { op: "output" };
  /** The core's last word, and the last one that counts. */
  private heardM: number;
  private answeredM: number;
  private provenAtM = Number.NEGATIVE_INFINITY;
  private lookedM: number;
  private anchorActive = false;
  /** The core lost the anchor, and nobody has looked at the page since. */
  private isAnchorLost = false;
  private onceUntilM = 0;
  private shown = "";

  constructor(options: PhoneAlarmOptions) {
    this.options = options;
    this.heardM = options.clock.mono();
    this.answeredM = this.heardM;
    this.lookedM = this.heardM;
  }

  /** The core's engine died, and another one takes its place. */
  replaced(): void {
    this.provenAtM = this.options.clock.mono() + PROVEN_MS;
  }

  /** What the phone watches over from now on. `alarmOn`: as the anchor's alarm was before a restart. */
  hold(watches: JsonRecord & { readonly anchor: boolean }, alarmOn = true): void {
    this.anchorActive = watches.anchor;
    this.options.guard({ facts: watches, restoreAlarmOn: alarmOn });
  }

  /** The user set a watch: a silence before it counts no more. */
  armed(): void {
    this.options.guard({ present: { op: "reset" } });
  }

  /** Answers why the anchor watch that the phone holds has ended, if it has. */
  output(output: CoreOutput, { drag, anchorAlarmOn }: CoreOutput["state"]): "core-raised" | "core-lost" | null {
    const { guard } = this.options;
    const m = this.look();
    this.last = output;
    this.heardM = m;
    if (m >= this.provenAtM) this.answeredM = m;
    guard({ deadman: output.deadman, anchorAlarmOn });
    const kind = soundingKind(output);
    const { anchorActive } = this;
    const watch = { anchorActive, anchor: drag?.anchor ?? null, raised: drag?.raised === true };
    const siren = { dragging: kind === "drag", soundingSinceM: drag?.soundingSinceM };
    this.told = { op: "output", ...siren, kind, ...watch };
    const { end } = guard({ present: { ...this.told, m } });
    if (end === "core-lost") {
      this.isAnchorLost = true;
      this.lost();
    } else this.render();
    return end === "core-raised" || end === "core-lost" ? end : null;
  }

  /** Somebody looks at the page, which shows what is watched. */
  seen(): void {
    this.isAnchorLost = false;
    this.render();
  }

  /** What sounds stops at once, whatever the core does. */
  cut(): void {
    this.onceUntilM = 0;
    this.options.guard({ present: { op: "cut", kind: soundingKind(this.last) } });
    this.render();
  }

  /** Called every few seconds: a core that has fallen silent says nothing that could be waited for. */
  poll(): void {
    this.look();
    this.render();
  }

  /** While the phone itself slept no core could speak, and nobody heard a siren. Answers the time. */
  private look(): number {
    const { clock, guard } = this.options;
    const m = clock.mono();
    if (m - this.lookedM > 2 * GUARDS.pollMs) {
      this.heardM = m;
      this.answeredM = m;
      guard({ present: { ...this.told, m, soundingSinceM: m } });
    }
    this.lookedM = m;
    return m;
  }

  private render(): void {
    const { clock, guard } = this.options;
    const { last, anchorActive, toldStopped } = this;
    const m = clock.mono();
    const request = { m, silentMs: this.silentMs(m), kind: last?.alarm?.kind ?? null, anchorActive, toldStopped };
    const { play, stale } = guard({ present: { op: "render", ...request } });
    if (play === "deadman") {
      this.lost();
      return;
    }
    const isPresented = play === "presented";
    this.sound(isPresented ? last?.sound : null);
    if (this.isAnchorLost && !isPresented) {
      this.showLost();
      return;
    }
    const line = stale ? asText(guard({}).watchLine) : last?.watchLine;
    this.show(isPresented ? recordOf(last?.alarm) : {}, line);
  }

  /** Engines that end one after the other speak, and watch nothing. What they sound goes before the chime. */
  private silentMs(m: number): number {
    const unansweredMs = m - this.answeredM;
    return unansweredMs < GUARDS.deadMs || this.last?.sound ? m - this.heardM : unansweredMs;
  }

  /** The phone is about to go out. */
  lastWord(): void {
    if (this.sounds === "") this.chime();
  }

  /** Nobody watches any more. */
  private lost(): void {
    this.chime();
    this.showLost();
  }

  private chime(): void {
    const { sound } = this.options.guard({});
    this.sound({ tone: "chime", once: true, ...recordOf(sound) });
  }

  private showLost(): void {
    const { alarm, watchLine } = this.options.guard({});
    this.show(isRecord(alarm) ? alarm : this.options.lostWords(), asText(watchLine));
  }

  private sound(sound: JsonRecord | Pick<AlarmSound, "tone" | "once"> | null | undefined): void {
    const { clock, say } = this.options;
    const tone = asText(sound?.tone) ?? "";
    const m = clock.mono();
    if (tone === "" && m < this.onceUntilM) return;
    this.onceUntilM = sound?.once === true ? m + ONCE_MS : 0;
    if (tone !== this.sounds) say(tone === "" ? "♪ quiet" : `♪ ${tone}`);
    this.sounds = tone;
  }

  private show({ title, body }: JsonRecord, line: string | null | undefined): void {
    const shown = [title, body, line].filter((part) => typeof part === "string" && part !== "").join(" · ");
    if (shown !== this.shown && shown !== "") this.options.say(`[${shown.replaceAll("\n", " ")}]`);
    this.shown = shown;
  }
}
