// The sound of an alarm, of a notice, and what an alarm's does to the rings of calls.
import { voiceTag } from "../../i18n/index.ts";
import {
  beepHz,
  beepIntervalMs,
  beepNote,
  NOTICE_VIBRATION,
  SIREN_HZ,
  SOUND_PRIORITY,
} from "../../sound/alarmSounds.ts";
import { type DepthTouch, urgency } from "../depth/depthTouch.ts";
import type { CoreRequest, HostRequest } from "../request.ts";
import { type AlarmTone, TONE_LEVEL, VIBRATION } from "./alarmKinds.ts";
import { type NoticeTone, spoken } from "./alarmWords.ts";

/** The drag siren's cycle: when in each period its passes start, and when its words are said and cut off. */
export const SMOKE_CYCLE = {
  beeps: [0, 1000, 2000],
  beepMs: 500,
  wordsAtMs: 3000,
  wordsMs: 2500,
  periodMs: 5500,
} as const;

const BEEP = beepNote(0);

/** For hosts that synthesise the tones themselves. */
export const TIMBRE = {
  beep: { blipMs: BEEP.dur * 1000, attackMs: 12, gain: BEEP.vol, floor: 0.0008 },
  siren: { hz: SIREN_HZ, edgeMs: 6, topHz: 5000, peak: 0.89 },
  volumeFloor: 1,
} as const;

/** An alarm's spoken words hold its tone back no longer than this. */
export const SPEECH_MAX_MS = 3000;

/** With these a host counts the urgency down by its own clock. */
export interface BeepTouch {
  /** Null: never within the horizon. */
  readonly sec: number | null;
  readonly horizonSec: number | null;
  readonly at: number;
}

export interface AlarmSpeech {
  readonly id: string;
  readonly text: string;
  readonly lang: string;
  readonly maxMs: number;
}

export interface AlarmSound {
  readonly tone: AlarmTone;
  /** Loudness from 0 to 1. */
  readonly level: number;
  readonly vibrate: readonly number[];
  readonly priority: number;
  /** It plays once and does not loop. */
  readonly once?: true;

  // Of the depth beeper.
  readonly urgency?: number;
  readonly touches?: readonly BeepTouch[];
  readonly hz?: number;
  readonly intervalMs?: number;

  /** The words said within each period of the siren. */
  readonly cycle?: SirenWords;
  /** Said before the tone. */
  readonly speech?: AlarmSpeech;
  /** The alarm test that it belongs to. */
  readonly test?: string;
}

export type SirenWords = { readonly words: string; readonly lang: string } | { readonly words: null };

/** A word twice, so that one is heard whole between the passes. */
const soundCycle = (word: string): SirenWords =>
  word === "" ? { words: null } : { words: `${word} ${word}`, lang: voiceTag() };

/** `touches`: those that sound, the charted one first. */
export function soundOf(
  tone: AlarmTone,
  { level = TONE_LEVEL[tone], touches, m }: { level?: number; touches: readonly DepthTouch[]; m: number },
): AlarmSound {
  const sound = { tone, level, vibrate: VIBRATION[tone], priority: SOUND_PRIORITY.alarm };
  if (tone === "chime") return { ...sound, once: true };
  if (tone === "siren") return { ...sound, cycle: soundCycle(spoken("drag")) };
  return tone === "depth" ? { ...sound, ...beeper(touches, m) } : sound;
}

function beeper(touches: readonly DepthTouch[], m: number) {
  const most = Math.max(0, ...touches.map(({ sec, horizonSec, at }) => urgency(sec, horizonSec, m - at)));
  return { urgency: most, touches: touches.map(beepTouch), hz: beepHz(most), intervalMs: beepIntervalMs(most) };
}

const beepTouch = ({ sec, horizonSec, at }: DepthTouch): BeepTouch => ({
  sec: Number.isFinite(sec) ? sec : null,
  horizonSec: Number.isFinite(horizonSec) && horizonSec > 0 ? horizonSec : null,
  at,
});

/** A tone that a host plays once with its words, now or not at all, and never over an alarm. */
export const noticeRequest = (tone: NoticeTone, m: number, id?: string, words = spoken(tone)): HostRequest => ({
  kind: "notice",
  tone,
  ...(id !== undefined && { id }),
  m,
  priority: SOUND_PRIORITY.notice,
  refuseMuted: true,
  vibrate: [...NOTICE_VIBRATION],
  words,
  lang: voiceTag(),
});

/** Makes the rings of calls silent while an alarm sounds. */
export function holdRingsUnderAlarm(requests: CoreRequest[], sound: { readonly priority: number } | null): void {
  if (sound === null || sound.priority < SOUND_PRIORITY.alarm) return;
  for (const [i, request] of requests.entries()) {
    if (request.kind === "ring" && request.call) requests[i] = { ...request, silent: true };
  }
}
