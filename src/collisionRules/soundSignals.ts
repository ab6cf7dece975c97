// What ships say with their horns and bells.
import type { Note } from "../sound/alarmSounds.ts";
import type { ToneScore } from "../sound/toneScore.ts";

/** Seconds. The rules give a long blast four to six. */
export const BLAST_S = { short: 1, long: 4, bell: 5 } as const;
/**
 * A further kind needs its length above, and sounds as a horn unless `notesOf` treats it apart.
 */
export type Blast = keyof typeof BLAST_S;
const PAUSE_S = 1;

export interface SoundSignal {
  readonly id: string;
  readonly blasts: readonly Blast[];
  /** In fog it is repeated. */
  readonly isFog?: true;
}

export const SOUND_SIGNALS = [
  { id: "starboard", blasts: ["short"] },
  { id: "port", blasts: ["short", "short"] },
  { id: "asternPower", blasts: ["short", "short", "short"] },
  { id: "doubt", blasts: ["short", "short", "short", "short", "short"] },
  { id: "bend", blasts: ["long"] },
  { id: "fogPower", blasts: ["long"], isFog: true },
  { id: "fogStopped", blasts: ["long", "long"], isFog: true },
  { id: "fogOthers", blasts: ["long", "short", "short"], isFog: true },
  { id: "fogAnchored", blasts: ["bell"], isFog: true },
] as const satisfies readonly SoundSignal[];

/** When each blast begins, seconds. */
export function blastTimes(blasts: readonly Blast[]): readonly { readonly blast: Blast; readonly at: number }[] {
  // The pause follows each blast, so long, short, short begin at 0, 5 and 7 seconds.
  let at = 0;
  return blasts.map((blast) => {
    const begins = at;
    at += BLAST_S[blast] + PAUSE_S;
    return { blast, at: begins };
  });
}

/**
 * Both sound together, as one blast.
 */
const HORN_HZ = [196, 247];
const BELL_HZ = 1175;
const STROKE_S = 0.25;

function notesOf(blast: Blast, at: number): Note[] {
  if (blast !== "bell") {
    const sound = { at, dur: BLAST_S[blast], vol: 0.12, wave: "triangle", decay: false } as const;
    return HORN_HZ.map((freq) => ({ ...sound, freq }));
  }
  // Five seconds at a quarter each make 20 strokes, end to end. The quotient must stay whole,
  // since a fraction of a stroke would be dropped.
  return Array.from({ length: BLAST_S.bell / STROKE_S }, (_, i) => ({
    ...{ freq: BELL_HZ, dur: STROKE_S, vol: 0.2, wave: "sine", decay: true },
    at: at + i * STROKE_S,
  }));
}

/**
 * Each note already carries its time from the start of the signal, so one flat list is enough:
 * long, short, short become six notes, two each at 0, 5 and 7 seconds.
 */
export const signalScore = (blasts: readonly Blast[]): ToneScore => ({
  notes: blastTimes(blasts).flatMap(({ blast, at }) => notesOf(blast, at)),
  ...{ lengthS: 0, loops: false },
});
