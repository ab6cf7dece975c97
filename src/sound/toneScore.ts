// Every alarm and notice tone as notes, and the notes as samples: no host ships sound files.
import { SMOKE_CYCLE } from "../watch/present/alarmSound.ts";
import { beepIntervalMs, beepNote, type Note, SIREN_HZ } from "./alarmSounds.ts";

export const SAMPLE_RATE = 22_050;

const MASTER = 0.9;
const ATTACK_S = 0.012;
const RELEASE_S = 0.02;
/** Where a note that dies away ends. */
const DECAY_FLOOR = 0.0008;

const SIREN_STEP_S = 0.38;
const SIREN_NOTE_S = 0.32;
const SIREN_VOL = 0.5;

const WEATHER_STEP_S = 0.605;

/** A tone's notes over its whole length, which holds its last silence too. */
export interface ToneScore {
  readonly notes: readonly Note[];
  /** 0: it ends with its last note. */
  readonly lengthS: number;
  readonly loops: boolean;
}

const held = (wave: Note["wave"], freq: number, at: number, dur: number, vol: number): Note => ({
  freq,
  dur,
  vol,
  at,
  wave,
  decay: false,
});

const sirenNote = (i: number): Note => ({
  freq: SIREN_HZ[i % 2 === 0 ? 0 : 1],
  dur: SIREN_NOTE_S,
  vol: SIREN_VOL,
  at: i * SIREN_STEP_S,
  wave: "square",
  decay: true,
});

const CHIME = [held("sine", 659.25, 0, 0.12, 0.22), held("sine", 987.77, 0.165, 0.18, 0.2)];

const SCORES: ReadonlyMap<string, readonly Note[]> = new Map([
  ["siren", [0, 1, 2, 3].map(sirenNote)],
  [
    "vessel",
    [0, 1].flatMap((i) => [
      held("sawtooth", 987.77, i * 0.75, 0.32, 0.45),
      held("sawtooth", 739.99, i * 0.75 + 0.37, 0.32, 0.45),
    ]),
  ],
  [
    "weather",
    [0, 1, 2].flatMap((i) => [
      held("sine", 523.25, i * WEATHER_STEP_S, 0.16, 0.3),
      held("sine", 783.99, i * WEATHER_STEP_S + 0.195, 0.19, 0.3),
    ]),
  ],
]);

/** The chime's for every sound without one of its own. */
export const soundScore = (sound: string): readonly Note[] => SCORES.get(sound) ?? CHIME;

/** One pass of a tone. `urgency`: the depth beeper's. */
export function toneScore(tone: string, urgency = 0): ToneScore {
  switch (tone) {
    case "depth":
      return { notes: [beepNote(urgency)], lengthS: beepIntervalMs(urgency) / 1000, loops: true };
    case "siren":
      return { notes: soundScore(tone).slice(0, 2), lengthS: 2 * SIREN_STEP_S, loops: true };
    case "weather":
      return { notes: soundScore(tone), lengthS: 3 * WEATHER_STEP_S, loops: true };
    default:
      return { notes: soundScore(tone), lengthS: 0, loops: false };
  }
}

/** One period of the siren that leaves room for its words. */
export function cycleScore(): ToneScore {
  const { beeps, beepMs, periodMs } = SMOKE_CYCLE;
  const halfS = beepMs / 2000;
  const notes = beeps.flatMap((startMs) =>
    SIREN_HZ.map((freq, i) => held("square", freq, startMs / 1000 + i * halfS, halfS, SIREN_VOL)),
  );
  return { notes, lengthS: periodMs / 1000, loops: true };
}

/** The siren for that long. No note is cut. */
export function sirenSampleScore(ms: number): ToneScore {
  const notes: Note[] = [];
  for (let i = 0; (i * SIREN_STEP_S + SIREN_NOTE_S) * 1000 <= ms; i += 1) notes.push(sirenNote(i));
  return { notes, lengthS: ms / 1000, loops: false };
}

/** From -1 to 1 at a phase in cycles. */
export function osc(wave: Note["wave"], phase: number): number {
  const p = phase - Math.floor(phase);
  switch (wave) {
    case "square":
      return p < 0.5 ? 1 : -1;
    case "sine":
      return Math.sin(2 * Math.PI * p);
    case "triangle":
      return p < 0.25 ? 4 * p : p < 0.75 ? 2 - 4 * p : 4 * p - 4;
    default:
      return 2 * p - 1;
  }
}

/** A note's amplitude so many seconds after its start. */
export function envelope({ vol, dur, decay }: Pick<Note, "vol" | "dur" | "decay">, s: number): number {
  if (s < 0 || s >= dur) return 0;
  if (s < ATTACK_S) return (vol * s) / ATTACK_S;
  if (decay) return vol * (DECAY_FLOOR / vol) ** ((s - ATTACK_S) / (dur - ATTACK_S));
  return s < dur - RELEASE_S ? vol : (vol * (dur - s)) / RELEASE_S;
}

/** The mixed 16-bit samples. `gain`: the level that the core asks for. */
export function renderPcm(notes: readonly Note[], lengthS: number, gain: number): Int16Array<ArrayBuffer> {
  const wholeS = Math.max(lengthS, ...notes.map(({ at, dur }) => at + dur));
  const pcm = new Int16Array(Math.ceil(wholeS * SAMPLE_RATE));
  for (const note of notes) {
    const { at, dur, wave, freq } = note;
    const end = Math.min(pcm.length, Math.ceil((at + dur) * SAMPLE_RATE));
    for (let i = Math.floor(at * SAMPLE_RATE); i < end; i += 1) {
      const s = i / SAMPLE_RATE - at;
      const value = osc(wave, freq * s) * envelope(note, s) * MASTER * gain;
      const sum = (pcm[i] as number) + Math.round(value * 32_767);
      pcm[i] = Math.max(-32_768, Math.min(32_767, sum));
    }
  }
  return pcm;
}
