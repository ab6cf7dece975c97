// Renders the tones of alarms and notices as WAV files.
import { beepIntervalMs, beepNote, type Note, SIREN_HZ } from "../src/ops/alarmSounds.ts";
import type { AlarmTone } from "../src/watch/present/alarmKinds.ts";
import { SMOKE_CYCLE } from "../src/watch/present/alarmSound.ts";
import type { NoticeTone } from "../src/watch/present/alarmWords.ts";

export type Tone = AlarmTone | NoticeTone;

export interface ToneFile {
  readonly bytes: Uint8Array;
  /** One pass of a pattern that is played again and again. */
  readonly loops: boolean;
}

export const SAMPLE_RATE = 22_050;
export const WAV_HEADER_BYTES = 44;
/**
 * Scales every note, on top of its own volume and the level asked for.
 */
const MASTER = 0.9;
const ATTACK_S = 0.012;
const RELEASE_S = 0.02;
/**
 * A decaying note ends at this amplitude, since an exponential fall never reaches zero.
 */
const DECAY_FLOOR = 0.0008;
const SIREN_STEP_S = 0.38;
/**
 * Shorter than the step, which leaves 60 ms of silence between two notes.
 */
const SIREN_NOTE_S = 0.32;
const SIREN_VOL = 0.5;
const WEATHER_STEP_S = 0.605;
const SAMPLE_MAX = 32_767;

const [HIGH_HZ, LOW_HZ] = SIREN_HZ;
const SIREN = { dur: SIREN_NOTE_S, vol: SIREN_VOL, wave: "square", decay: true } as const;
const VESSEL = { dur: 0.32, vol: 0.45, wave: "sawtooth", decay: false } as const;
const WEATHER = { vol: 0.3, wave: "sine", decay: false } as const;

const CHIME_SCORE: readonly Note[] = [
  { freq: 659.25, dur: 0.12, vol: 0.22, at: 0, wave: "sine", decay: false },
  { freq: 987.77, dur: 0.18, vol: 0.2, at: 0.165, wave: "sine", decay: false },
];

/**
 * Hazard shares the chime's score. Depth would get it too, but toneWav builds the depth beep
 * itself and does not ask here.
 */
export function soundScore(sound: Tone): readonly Note[] {
  switch (sound) {
    case "siren":
      return [0, 1, 2, 3].map(sirenNote);
    case "vessel":
      return [0, 1].flatMap((i) => [
        { ...VESSEL, freq: 987.77, at: i * 0.75 },
        { ...VESSEL, freq: 739.99, at: i * 0.75 + 0.37 },
      ]);
    case "weather":
      return [0, 1, 2].flatMap((i) => [
        { ...WEATHER, freq: 523.25, dur: 0.16, at: i * WEATHER_STEP_S },
        { ...WEATHER, freq: 783.99, dur: 0.19, at: i * WEATHER_STEP_S + 0.195 },
      ]);
    default:
      return CHIME_SCORE;
  }
}

const sirenNote = (i: number): Note => ({ ...SIREN, freq: i % 2 === 0 ? HIGH_HZ : LOW_HZ, at: i * SIREN_STEP_S });

/** Each beep of the drag siren's cycle falls from the first pitch to the second. */
function cycleScore(): Note[] {
  // From milliseconds to seconds and halved at once: a beep of 600 ms would give 0.3.
  const half = SMOKE_CYCLE.beepMs / 2000;
  const note = { dur: half, vol: SIREN_VOL, wave: "square", decay: false } as const;
  // The halves meet without a gap, yet each has its own attack and release, so the sound dips
  // briefly where the pitch changes.
  return SMOKE_CYCLE.beeps.flatMap((startMs) => [
    { ...note, freq: HIGH_HZ, at: startMs / 1000 },
    { ...note, freq: LOW_HZ, at: startMs / 1000 + half },
  ]);
}

/** As many whole notes as the length holds. */
function sirenSampleScore(ms: number): Note[] {
  const notes: Note[] = [];
  // A note that would end too late is left out whole. renderPcm makes room for every note it gets,
  // so a late one would make the sample longer than asked.
  for (let i = 0; (i * SIREN_STEP_S + SIREN_NOTE_S) * 1000 <= ms; i += 1) notes.push(sirenNote(i));
  return notes;
}

/** `phase` in cycles. */
export function osc(wave: string, phase: number): number {
  // Keeps only the part within the cycle, from 0 up to but not including 1; 3.5 gives 0.5.
  const p = phase - Math.floor(phase);
  if (wave === "square") return p < 0.5 ? 1 : -1;
  if (wave === "sine") return Math.sin(2 * Math.PI * p);
  // Starts at 0, peaks at 1 after a quarter, and is lowest, at -1, after three quarters.
  if (wave === "triangle") return p < 0.25 ? 4 * p : p < 0.75 ? 2 - 4 * p : 4 * p - 4;
  return 2 * p - 1;
}

/** A note's amplitude `s` seconds after its start. */
export function envelope({ dur, vol, decay }: Pick<Note, "dur" | "vol" | "decay">, s: number): number {
  if (s < 0 || s >= dur) return 0;
  if (s < ATTACK_S) return (vol * s) / ATTACK_S;
  // Falls by equal ratios from vol to the floor: with vol 0.5, halfway through the decay it is at
  // 0.02.
  if (decay) return vol * (DECAY_FLOOR / vol) ** ((s - ATTACK_S) / (dur - ATTACK_S));
  return s < dur - RELEASE_S ? vol : (vol * (dur - s)) / RELEASE_S;
}

export function renderPcm(notes: readonly Note[], lengthS: number, gain: number): Int16Array {
  // lengthS is only a minimum. With 0 the buffer ends with the last note; a longer one leaves
  // silence after it.
  const endS = notes.reduce((latest, { at, dur }) => Math.max(latest, at + dur), lengthS);
  const samples = new Int16Array(Math.ceil(endS * SAMPLE_RATE));
  for (const note of notes) {
    const end = Math.min(samples.length, Math.ceil((note.at + note.dur) * SAMPLE_RATE));
    // Rounding down may begin just before the note, where the envelope answers 0.
    for (let i = Math.floor(note.at * SAMPLE_RATE); i < end; i += 1) {
      const s = i / SAMPLE_RATE - note.at;
      const value = osc(note.wave, note.freq * s) * envelope(note, s) * MASTER * gain;
      const mixed = (samples[i] as number) + Math.round(value * SAMPLE_MAX);
      // Clamped after each note, because an Int16Array wraps what does not fit: 20 000 + 20 000
      // would be stored as -25 536.
      samples[i] = Math.max(-SAMPLE_MAX - 1, Math.min(SAMPLE_MAX, mixed));
    }
  }
  return samples;
}

export function wav(pcm: Int16Array): Uint8Array {
  const dataBytes = pcm.length * 2;
  const bytes = new Uint8Array(WAV_HEADER_BYTES + dataBytes);
  const view = new DataView(bytes.buffer);
  const text = (at: number, letters: string) => {
    for (let i = 0; i < letters.length; i += 1) view.setUint8(at + i, letters.charCodeAt(i));
  };
  text(0, "RIFF");
  // The size counts what follows this field: 36 more header bytes and the samples. WAV numbers are
  // little-endian, hence `true` throughout.
  view.setUint32(4, 36 + dataBytes, true);
  text(8, "WAVEfmt ");
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, SAMPLE_RATE, true);
  // Bytes per second: one channel of two bytes a sample.
  view.setUint32(28, SAMPLE_RATE * 2, true);
  view.setUint16(32, 2, true);
  view.setUint16(34, 16, true);
  text(36, "data");
  view.setUint32(40, dataBytes, true);
  for (let i = 0; i < pcm.length; i += 1) view.setInt16(WAV_HEADER_BYTES + i * 2, pcm[i] as number, true);
  return bytes;
}

const file = (notes: readonly Note[], lengthS: number, level: number, loops: boolean): ToneFile => ({
  bytes: wav(renderPcm(notes, lengthS, level)),
  loops,
});

/** `urgency`, from 0 to 1, is the depth beeper's. */
export function toneWav(tone: Tone, level: number, urgency = 0): ToneFile {
  switch (tone) {
    case "depth":
      // One beep, then silence up to the interval for this urgency, so repeating the file keeps
      // the beat.
      return file([beepNote(urgency)], beepIntervalMs(urgency) / 1000, level, true);
    case "siren":
      // Two of the four notes are enough, as the pitches alternate. The length of two whole steps
      // keeps the gap after the second note, so the rhythm holds across the repeat.
      return file(soundScore("siren").slice(0, 2), 2 * SIREN_STEP_S, level, true);
    case "weather":
      return file(soundScore("weather"), 3 * WEATHER_STEP_S, level, true);
    default:
      return file(soundScore(tone), 0, level, false);
  }
}

/** One pass of the drag siren's cycle, with the silence for its words. */
export const cycleWav = (level: number): ToneFile => file(cycleScore(), SMOKE_CYCLE.periodMs / 1000, level, true);

/**
 * What the whole notes leave over is silence, so the file lasts as long as asked.
 */
export const sirenSampleWav = (level: number, ms: number): ToneFile =>
  file(sirenSampleScore(ms), ms / 1000, level, false);
