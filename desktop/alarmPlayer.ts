// Sounds what the watch core presents, with the system's own audio player and speech programs.
import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { webMono } from "../node/webMono.ts";
import { backoffMs } from "../src/backoff.ts";
import type { TimedSound } from "../src/coreHost/hostMessages.ts";
import { errorMessage } from "../src/errorMessage.ts";
import { clamp } from "../src/numbers.ts";
import { sirenLevelOf } from "../src/sound/alarmSounds.ts";
import {
  cycleScore,
  renderPcm,
  SAMPLE_RATE,
  sirenSampleScore,
  type ToneScore,
  toneScore,
} from "../src/sound/toneScore.ts";
import { urgency } from "../src/watch/depth/depthTouch.ts";
import type { AlarmTone } from "../src/watch/present/alarmKinds.ts";
import { type SirenWords, SMOKE_CYCLE } from "../src/watch/present/alarmSound.ts";
import type { NoticeTone } from "../src/watch/present/alarmWords.ts";
import type { ProgramCommand } from "./shell/system/programs.ts";
import { waveFile } from "./waveFile.ts";

export interface AlarmPlayerOptions {
  /** Of the tone files. */
  readonly dir: string;
  readonly command: (file: string) => ProgramCommand | undefined;
  readonly say: (text: string) => ProgramCommand | undefined;
  /** Told once in a run of failures. */
  readonly fault: (why: string) => void;
  /** Told while someone else must sound the alarm. */
  readonly fallback: (on: boolean) => void;
  readonly beep: () => void;
  /** Lets what plays be heard. Answers why nobody hears it all the same. */
  readonly open: () => Promise<string | null>;
  readonly spawn?: (command: ProgramCommand) => ChildProcess;
  /** The clock of the sounds' own times. */
  readonly now?: () => number;
}

/** What a player may take beyond its file's length. */
const PLAYER_SLACK_MS = 3000;
/**
 * No pass is shorter: a program needs a moment to start, and one without an audio device, which it may take for a
 * success, is known only by how soon it ends.
 */
const LEAST_PASS_S = 1.5;
/** Whoever ends within this part of a pass has not played it. */
const PLAYED_PART = 0.75;
const RETRY_MS = 1000;
const RETRY_MAX_MS = 8000;
const URGENCY_STEPS = 50;
const SAMPLE_MAX_MS = 10_000;
/** Whoever ends so has played nothing. */
const CRASHES: readonly unknown[] = ["SIGSEGV", "SIGABRT", "SIGBUS", "SIGILL", "SIGFPE", "SIGKILL"];

type Timer = NodeJS.Timeout;

interface Written {
  readonly file: string;
  readonly ms: number;
  readonly loops: boolean;
}

export class AlarmPlayer {
  private readonly options: Required<AlarmPlayerOptions>;
  private want: TimedSound | undefined;
  private wantSince = 0;
  private playing: AlarmTone | undefined;
  /** Of the current pass or sample. */
  private child: ChildProcess | undefined;
  private guard: Timer | undefined;
  private retry: Timer | undefined;
  private failures = 0;
  /** No sound is wanted any more, but the one-shot under way plays out. */
  private isLast = false;
  /** Nothing can be played here. */
  private silent = false;
  /** The tone waits for its words until then. */
  private words: Timer | undefined;
  private speaking: ChildProcess | undefined;
  private spokenId: string | undefined;
  private cycleTimers: Timer[] = [];
  private cycleSpeaking: ChildProcess | undefined;
  private noticing: ChildProcess | undefined;
  private spareDir: string | undefined;
  private readonly cache = new Map<string, Written>();

  constructor(options: AlarmPlayerOptions) {
    this.options = { spawn: start, now: webMono, ...options };
  }

  /** What is to sound from now on. */
  present(sound: TimedSound | null): void {
    const earlier = this.want;
    if (sound === null) {
      if (!earlier?.once) this.stop();
      else if (this.retry) this.end();
      // A chime plays out.
      else if (this.playing === "chime" || this.words) this.isLast = true;
      else this.stop();
      return;
    }
    this.isLast = false;
    const isSame = earlier?.tone === sound.tone && Boolean(this.playing || this.silent || this.words);
    this.want = sound;
    this.wantSince = this.options.now();
    const speaksAgain = isSame && !this.words && this.hasNewWords(sound);
    const goesOn = sound.tone !== "chime" && (sound.level === earlier?.level || this.silent);
    if (isSame && !speaksAgain && (this.words || goesOn)) return;
    this.endNotice();
    this.stopChild();
    this.endWords();
    this.failures = 0;
    if (!this.speakFirst(sound)) this.next();
  }

  stop(): void {
    this.end();
    this.heard();
  }

  /** Whoever sounded in this one's place does so until something was played again. */
  private end(): void {
    this.isLast = false;
    this.want = undefined;
    this.playing = undefined;
    this.stopChild();
    this.endWords();
  }

  /** Lets the user hear the siren's level. */
  sample(level: number, ms: number): void {
    if (this.want) return;
    this.stopChild();
    const loudness = sirenLevelOf(level);
    const length = clamp(Math.round(ms) || 0, 0, SAMPLE_MAX_MS);
    const key = `siren-sample-${percent(loudness)}-${length}`;
    const child = this.playQuietly(key, sirenSampleScore(length), loudness);
    if (!child) return;
    this.child = child;
    this.guard = setTimeout(() => this.stopChild(), length + PLAYER_SLACK_MS);
    onEnd(child, () => {
      if (this.child === child) this.forgetChild();
    });
  }

  /** Plays once, with its words after it, and never over an alarm. */
  notice(tone: NoticeTone, words?: string): void {
    if (this.want) return;
    this.endNotice();
    const child = this.playQuietly(`${tone}-100-0`, toneScore(tone), 1);
    if (!child) return;
    this.noticing = child;
    onEnd(child, (code) => {
      if (this.noticing !== child) return;
      this.noticing = undefined;
      const said = code === 0 && words ? this.speak(words) : undefined;
      if (!said) return;
      this.noticing = said;
      onEnd(said, () => {
        if (this.noticing === said) this.noticing = undefined;
      });
    });
  }

  /** Answers whether the tone waits for words. */
  private speakFirst(sound: TimedSound): boolean {
    const { speech } = sound;
    if (!speech || !this.hasNewWords(sound)) return false;
    this.spokenId = speech.id;
    const speaking = this.speak(speech.text);
    if (!speaking) return false;
    const goOn = () => {
      this.endWords();
      this.next();
    };
    this.speaking = speaking;
    this.words = setTimeout(goOn, speech.maxMs);
    onEnd(speaking, () => this.speaking === speaking && goOn());
    return true;
  }

  private hasNewWords({ speech }: TimedSound): boolean {
    return speech !== undefined && speech.id !== this.spokenId;
  }

  /** One pass of the tone. */
  private next(): void {
    const { want } = this;
    if (!want) return;
    this.playing = want.tone;
    let written: Written;
    try {
      written = this.passFile(want);
    } catch (error) {
      this.fail(`could not write the alarm tone: ${errorMessage(error)}`);
      return;
    }
    const command = this.options.command(written.file);
    if (!command) {
      this.fail("no audio player found");
      return;
    }
    let child: ChildProcess;
    try {
      child = this.options.spawn(command);
    } catch (error) {
      this.fail(`could not start the audio player: ${errorMessage(error)}`);
      return;
    }
    this.child = child;
    let unheard: string | null = null;
    this.options.open().then((why) => {
      unheard = why;
    });
    if (want.tone === "siren" && want.cycle) this.cycleWords(want.cycle);
    const startedM = this.options.now();
    const limitMs = written.ms + PLAYER_SLACK_MS;
    this.guard = setTimeout(() => {
      this.child = undefined;
      child.kill("SIGKILL");
      this.fail(`the audio player did not finish in ${limitMs} ms`);
    }, limitMs);
    onEnd(child, (code, signal) => {
      if (this.child !== child) return;
      this.forgetChild();
      const why = code ?? (CRASHES.includes(signal) ? signal : 0);
      const isTooSoon = this.options.now() - startedM < written.ms * PLAYED_PART;
      if (why !== 0) this.fail(`the audio player exited with ${why}`);
      else if (isTooSoon) this.fail("the audio player ended before it could play the alarm");
      else if (unheard !== null) this.fail(unheard);
      else this.finished(want.tone, written.loops);
    });
  }

  private passFile({ tone, level, cycle }: TimedSound): Written {
    // Its level may be another one at each pass.
    if (tone === "siren" && cycle) return this.write("cycle-siren", cycleScore(), level);
    const near = tone === "depth" ? Math.round(this.urgencyNow() * URGENCY_STEPS) / URGENCY_STEPS : 0;
    return this.cached(`${tone}-${percent(level)}-${near}`, passOf(toneScore(tone, near)), level);
  }

  private finished(tone: AlarmTone, loops: boolean): void {
    if (this.want?.tone !== tone) return;
    this.failures = 0;
    this.heard();
    if (loops) this.next();
    else {
      this.want = undefined;
      this.playing = undefined;
    }
  }

  private fail(why: string): void {
    if (this.failures === 0) this.options.fault(why);
    this.failures += 1;
    // A file may have been removed meanwhile.
    this.cache.clear();
    if (!this.silent) {
      this.silent = true;
      this.options.fallback(true);
    }
    this.options.beep();
    if (this.isLast) this.end();
    if (!this.want || this.retry) return;
    const goOn = () => {
      this.retry = undefined;
      this.next();
    };
    this.retry = setTimeout(goOn, backoffMs(this.failures, RETRY_MS, RETRY_MAX_MS));
  }

  private heard(): void {
    if (!this.silent) return;
    this.silent = false;
    this.options.fallback(false);
  }

  /** How near the touch is by now: the core's last word may be some time ago. */
  private urgencyNow(): number {
    const { want } = this;
    if (!want?.touches) return want?.urgency ?? 0;
    const elapsedMs = this.options.now() - this.wantSince;
    const near = want.touches.map(({ sec, horizonSec, at }) =>
      urgency(sec ?? Number.NaN, horizonSec ?? Number.NaN, elapsedMs + (want.outM - at)),
    );
    return Math.max(0, ...near);
  }

  private cycleWords({ words }: SirenWords): void {
    this.endCycleWords();
    if (words === null) return;
    const { wordsAtMs, wordsMs } = SMOKE_CYCLE;
    this.cycleTimers = [
      setTimeout(() => this.sayCycle(words), wordsAtMs),
      setTimeout(() => this.killCycleSpeech(), wordsAtMs + wordsMs),
    ];
  }

  private sayCycle(text: string): void {
    this.killCycleSpeech();
    const said = this.speak(text);
    this.cycleSpeaking = said;
    if (said) {
      onEnd(said, () => {
        if (this.cycleSpeaking === said) this.cycleSpeaking = undefined;
      });
    }
  }

  private killCycleSpeech(): void {
    this.cycleSpeaking?.kill();
    this.cycleSpeaking = undefined;
  }

  private endCycleWords(): void {
    for (const timer of this.cycleTimers) clearTimeout(timer);
    this.cycleTimers = [];
    this.killCycleSpeech();
  }

  private stopChild(): void {
    clearTimeout(this.retry);
    this.retry = undefined;
    const { child } = this;
    this.forgetChild();
    child?.kill();
    this.endCycleWords();
  }

  private forgetChild(): void {
    this.child = undefined;
    clearTimeout(this.guard);
  }

  private endWords(): void {
    clearTimeout(this.words);
    this.words = undefined;
    const { speaking } = this;
    this.speaking = undefined;
    speaking?.kill();
  }

  private endNotice(): void {
    const { noticing } = this;
    this.noticing = undefined;
    noticing?.kill();
  }

  /** Nothing where nothing speaks. */
  private speak(text: string): ChildProcess | undefined {
    const command = this.options.say(text);
    return command && this.tried(() => this.options.spawn(command));
  }

  /** What is no alarm fails silently. */
  private playQuietly(key: string, score: ToneScore, level: number): ChildProcess | undefined {
    return this.tried(() => {
      const command = this.options.command(this.cached(key, score, level).file);
      return command && this.options.spawn(command);
    });
  }

  private tried<Answer>(act: () => Answer): Answer | undefined {
    try {
      return act();
    } catch {
      return undefined;
    }
  }

  private cached(key: string, score: ToneScore, level: number): Written {
    const written = this.cache.get(key) ?? this.write(key, score, level);
    this.cache.set(key, written);
    return written;
  }

  private write(key: string, { notes, lengthS, loops }: ToneScore, level: number): Written {
    const pcm = renderPcm(notes, lengthS, level);
    const file = this.put(`alarm-${key}.wav`, waveFile(pcm, SAMPLE_RATE));
    return { file, loops, ms: Math.ceil((pcm.length / SAMPLE_RATE) * 1000) };
  }

  /** A disk that is full or read-only does not silence the alarm: the system's own place for such files takes it. */
  private put(name: string, bytes: Uint8Array): string {
    const { dir } = this.options;
    try {
      mkdirSync(dir, { recursive: true });
      writeFileSync(join(dir, name), bytes);
      return join(dir, name);
    } catch {
      this.spareDir ??= mkdtempSync(join(tmpdir(), "quillomarn-tones-"));
      writeFileSync(join(this.spareDir, name), bytes);
      return join(this.spareDir, name);
    }
  }
}

/** A tone that goes on is repeated within its pass, another one is followed by silence. */
function passOf({ notes, lengthS, loops }: ToneScore): ToneScore {
  if (!loops) return { notes, lengthS: Math.max(lengthS, LEAST_PASS_S), loops };
  const periods = Array.from({ length: Math.ceil(LEAST_PASS_S / lengthS) }, (_, i) => i * lengthS);
  return {
    notes: periods.flatMap((atS) => notes.map((note) => ({ ...note, at: note.at + atS }))),
    lengthS: periods.length * lengthS,
    loops,
  };
}

const percent = (level: number) => Math.round(level * 100);

const start = ([program, ...args]: ProgramCommand) => spawn(program, args, { stdio: "ignore" });

/** A process that could not start ends with -1. */
function onEnd(child: ChildProcess, ended: (code: number | null, signal: unknown) => void): void {
  let isOver = false;
  const once = (code: number | null, signal: unknown) => {
    if (isOver) return;
    isOver = true;
    ended(code, signal);
  };
  child.on("exit", once);
  child.on("error", () => once(-1, null));
}
