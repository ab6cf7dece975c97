// Sounds in the page what the watch core presents, and the page's own short sounds.
import { beepIntervalMs, NOTICE_VIBRATION, type Note, sirenLevelOf } from "../../src/sound/alarmSounds.ts";
import { cycleScore, sirenSampleScore, type ToneScore, toneScore } from "../../src/sound/toneScore.ts";
import { urgency } from "../../src/watch/depth/depthTouch.ts";
import { type AlarmSound, SMOKE_CYCLE } from "../../src/watch/present/alarmSound.ts";
import type { Speaker } from "./speaker.ts";
import { type PlayingTone, ToneOutput } from "./toneOutput.ts";

const SAMPLE_MAX_MS = 10_000;
/** The depth beeper has so many steps from calm to urgent. */
const URGENCY_STEPS = 50;

const note = (freq: number, at: number, dur: number, vol = 0.25): Note => ({
  freq,
  at,
  dur,
  vol,
  wave: "sine",
  decay: true,
});
const once = (...notes: Note[]): ToneScore => ({ notes, lengthS: 0, loops: false });

const CONFIRM = once(note(659.25, 0, 0.09), note(987.77, 0.08, 0.14));
const REJECT = once(note(311.13, 0, 0.12), note(233.08, 0.13, 0.2));
/** Two calls of a bell, then a rest. */
const RING: ToneScore = {
  notes: [0, 0.5].flatMap((at) => [note(783.99, at, 0.4, 0.3), note(1046.5, at + 0.08, 0.4, 0.25)]),
  lengthS: 3,
  loops: true,
};

interface Wanted {
  readonly sound: AlarmSound;
  /** This page's time when it was wanted, and the core's in the output that wanted it. */
  readonly sinceMs: number;
  readonly outM: number;
}

export class AlarmAudio extends ToneOutput {
  private readonly speaker: Speaker;
  private wanted: Wanted | undefined;
  private tone: PlayingTone | undefined;
  /** Cuts off the words that the tone waits for. */
  private cutWords: (() => void) | undefined;
  private spokenId: string | undefined;
  /** The alarm test that was begun last. */
  private tested: string | undefined;
  /** Ends what goes with the tone: words, beats, vibration. */
  private readonly beside = new Set<() => void>();
  /** A notice, a sample or a ring: never over an alarm. */
  private aside: PlayingTone | undefined;

  constructor(speaker: Speaker) {
    super();
    this.speaker = speaker;
  }

  /** What the core wants sounded now, with the monotonic time of its output; null for nothing. */
  playAlarm(sound: AlarmSound | null, outM: number): void {
    const before = this.wanted;
    if (sound === null) {
      // A chime plays to its end.
      if (before?.sound.once !== true) this.silence();
      return;
    }
    // A test goes on saying what it tries; its chime sounds once.
    if (sound.once && sound.test !== undefined && sound.test === this.tested) return;
    this.tested = sound.test;
    this.wanted = { sound, sinceMs: performance.now(), outM };
    const hasNewWords = sound.speech !== undefined && sound.speech.id !== this.spokenId;
    const isSame = before?.sound.tone === sound.tone && before.sound.level === sound.level && sound.once !== true;
    const goesOn = isSame && !hasNewWords && this.tone !== undefined;
    if (goesOn || (this.cutWords !== undefined && before?.sound.tone === sound.tone)) return;
    this.endTone();
    this.endAside();
    if (hasNewWords) this.speakFirst(sound);
    else this.start();
  }

  /** Ends the alarm's sound, a chime too. */
  silence(): void {
    this.wanted = undefined;
    this.endTone();
  }

  /** A tone and its words, now or not at all. */
  playNotice(tone: "hazard" | "vessel", words: { readonly text: string; readonly lang: string } | null): void {
    if (this.wanted === undefined) this.vibrate(NOTICE_VIBRATION, true);
    this.playAside(toneScore(tone), tone, 1, () => {
      if (words !== null) this.speaker.say(words);
    });
  }

  /** The siren at a level that the user tries. */
  playSample(level: number, ms: number): void {
    const lengthMs = Math.min(SAMPLE_MAX_MS, Math.max(0, Math.round(ms)));
    this.playAside(sirenSampleScore(lengthMs), `sample-${lengthMs}`, sirenLevelOf(level));
  }

  /** Something that the user wants to hear, at the level of the page's own short sounds. Answers whether it sounds. */
  playExample(score: ToneScore, name: string): boolean {
    return this.playAside(score, name, 1) !== undefined;
  }

  endExample(): void {
    this.endAside();
  }

  /** Rings until it is told to end, or until an alarm sounds. */
  playRing(): () => void {
    const ring = this.playAside(RING, "ring", 1);
    return () => {
      if (ring !== undefined && this.aside === ring) this.endAside();
    };
  }

  confirm(): void {
    this.play(CONFIRM, { level: 1, name: "confirm" });
  }

  reject(): void {
    this.play(REJECT, { level: 1, name: "reject" });
  }

  /** The tone waits for the words, but not for ever. */
  private speakFirst({ speech }: AlarmSound): void {
    if (speech === undefined) return;
    this.spokenId = speech.id;
    let isOver = false;
    const over = () => {
      if (isOver) return;
      isOver = true;
      clearTimeout(timer);
      this.cutWords = undefined;
      if (this.wanted !== undefined) this.start();
    };
    const timer = setTimeout(() => this.cutWords?.(), speech.maxMs);
    this.cutWords = over;
    const cut = this.speaker.say({ ...speech, onEnd: over });
    // Without a voice the words are over already.
    if (!isOver) this.cutWords = cut;
  }

  private start(): void {
    if (this.wanted === undefined) return;
    const { sound } = this.wanted;
    const { tone, level, cycle } = sound;
    this.vibrate(sound.vibrate, sound.once === true);
    if (tone === "depth") this.beep();
    else if (tone === "siren" && cycle !== undefined) {
      this.tone = this.play(cycleScore(), { level, name: "cycle" });
      if (cycle.words !== null) this.sayInCycle({ text: cycle.words, lang: cycle.lang });
    } else {
      const onEnd = () => {
        this.wanted = undefined;
        this.endTone();
      };
      this.tone = this.play(toneScore(tone), { level, name: tone, onEnd });
    }
  }

  /** Beats faster as the touch comes nearer, between the core's outputs too. */
  private beep(): void {
    const { wanted, tone } = this;
    if (wanted === undefined) return;
    const step = Math.round(urgencyNow(wanted) * URGENCY_STEPS);
    const urgent = step / URGENCY_STEPS;
    // The new beat begins where the old one's next would have.
    const passes = tone === undefined ? 0 : Math.max(0, Math.ceil((this.nowS - tone.startS) / tone.lengthS));
    const atS = tone === undefined ? 0 : tone.startS + passes * tone.lengthS;
    tone?.stop(atS);
    const { level } = wanted.sound;
    this.tone = this.play(toneScore("depth", urgent), { level, name: `depth-${step}`, atS });
    const again = () => {
      const now = this.wanted && Math.round(urgencyNow(this.wanted) * URGENCY_STEPS);
      if (now !== step) {
        end();
        this.beep();
      }
    };
    const timer = setInterval(again, beepIntervalMs(urgent));
    const end = this.accompany(() => clearInterval(timer));
  }

  /** In each period of the siren, after its passes. */
  private sayInCycle(words: { readonly text: string; readonly lang: string }): void {
    const { wordsAtMs, wordsMs, periodMs } = SMOKE_CYCLE;
    const beganMs = performance.now();
    let timer: ReturnType<typeof setTimeout>;
    let cut = () => {};
    const next = (period: number) => {
      const saysMs = beganMs + period * periodMs + wordsAtMs;
      timer = setTimeout(() => {
        cut = this.speaker.say(words);
        timer = setTimeout(() => {
          cut();
          // A page that was held up goes on with the period that the siren is in.
          next(Math.max(period + 1, Math.floor((performance.now() - beganMs) / periodMs)));
        }, wordsMs);
      }, saysMs - performance.now());
    };
    next(0);
    this.accompany(() => {
      clearTimeout(timer);
      cut();
    });
  }

  /** `pattern`: milliseconds off and on by turns. */
  private vibrate(pattern: readonly number[], once: boolean): void {
    const [, ...fromOn] = pattern;
    if (!("vibrate" in navigator) || fromOn.length === 0) return;
    const shake = () => navigator.vibrate(fromOn);
    shake();
    if (once) return;
    const lengthMs = pattern.reduce((sum, ms) => sum + ms, 0);
    const timer = setInterval(shake, lengthMs);
    this.accompany(() => {
      clearInterval(timer);
      navigator.vibrate(0);
    });
  }

  /** Answers how to end it before the tone does. */
  private accompany(end: () => void): () => void {
    const ends = () => {
      this.beside.delete(ends);
      end();
    };
    this.beside.add(ends);
    return ends;
  }

  private endTone(): void {
    const { cutWords } = this;
    this.cutWords = undefined;
    const { wanted } = this;
    // Cut words start their tone, unless nothing is wanted.
    this.wanted = undefined;
    cutWords?.();
    this.wanted = wanted;
    this.tone?.stop();
    this.tone = undefined;
    for (const end of [...this.beside]) end();
  }

  private playAside(score: ToneScore, name: string, level: number, onEnd?: () => void): PlayingTone | undefined {
    if (this.wanted !== undefined) return undefined;
    this.endAside();
    const ended = () => {
      this.aside = undefined;
      onEnd?.();
    };
    this.aside = this.play(score, { level, name, onEnd: ended });
    return this.aside;
  }

  private endAside(): void {
    this.aside?.stop();
    this.aside = undefined;
  }
}

/** Of the touch that comes first, counted down by this page's clock. */
function urgencyNow({ sound, sinceMs, outM }: Wanted): number {
  const { touches } = sound;
  if (touches === undefined) return sound.urgency ?? 0;
  const nowM = outM + performance.now() - sinceMs;
  return Math.max(
    0,
    ...touches.map(({ sec, horizonSec, at }) => urgency(sec ?? Number.NaN, horizonSec ?? Number.NaN, nowM - at)),
  );
}
