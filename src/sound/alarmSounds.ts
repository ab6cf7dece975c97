// What every host needs to know of the alarms' sounds: ranks, pitches, rates, lengths, and the list to try them by.
import { t } from "../i18n/index.ts";
import { clamp, isFiniteNumber } from "../numbers.ts";

/** Set at build time. */
declare const __QM_WEATHER__: string | undefined;

/** The build's switch of the squall warning: off unless it says "on". */
export const WEATHER_ENABLED: boolean = typeof __QM_WEATHER__ === "string" && __QM_WEATHER__ === "on";

/** A sound outranks every sound of a lower number. */
export const SOUND_PRIORITY = { alarm: 4, speech: 3, ring: 2, notice: 1 } as const;

/** The quietest that the anchor siren may be set to: it must wake someone. */
const SIREN_LEVEL_MIN = 0.2;

/** The anchor siren's level out of anything; the full one where none is given. */
export const sirenLevelOf = (value: unknown): number => (isFiniteNumber(value) ? clamp(value, SIREN_LEVEL_MIN, 1) : 1);

/** The two pitches that the siren alternates, hertz. */
export const SIREN_HZ = [880, 620] as const;

/** Milliseconds off and on by turns. */
export const NOTICE_VIBRATION: readonly number[] = [0, 200, 250, 200, 250, 200];

export const HAZARD_NOTICE_MS = 345;

/** A note of a synthesised tone: hertz, seconds, and the peak amplitude from 0 to 1. */
export interface Note {
  readonly freq: number;
  readonly dur: number;
  readonly vol: number;
  /** Seconds from the tone's start. */
  readonly at: number;
  readonly wave: "square" | "sine" | "triangle" | "sawtooth";
  /** It dies away, instead of holding to its end. */
  readonly decay: boolean;
}

// The depth beeper: the more urgent, from 0 to 1, the higher and the faster.

export const beepHz = (urgency: number): number => 760 + 700 * clamp(urgency, 0, 1);

/** From the start of one beep to the start of the next. */
export const beepIntervalMs = (urgency: number): number => 1300 - 1210 * clamp(urgency, 0, 1);

export const beepNote = (urgency: number): Note => ({
  freq: beepHz(urgency),
  dur: 0.06,
  vol: 0.4,
  at: 0,
  wave: "square",
  decay: true,
});

/** The beeps of the depth beeper's sample. */
export const TEST_DEPTH_URGENCIES: readonly number[] = [0.3, 0.6, 0.8, 0.9, 1, 1, 1, 1];

export type TestSound = "siren" | "depth" | "weather" | "chime" | "hazard" | "vessel";

/** A sound that the settings offer to try. Its words are looked up when they are read. */
export interface OfferedSound {
  readonly sound: TestSound;
  readonly ms: number;
  readonly name: string;
  readonly use: string;
}

const offered = (sound: TestSound, ms: number): OfferedSound => ({
  sound,
  ms,
  get name() {
    return t(`core.sound.${sound}`);
  },
  get use() {
    return t(`core.sound.${sound}Use`);
  },
});

export const ALARM_SOUNDS: readonly OfferedSound[] = [
  offered("siren", 4 * 380),
  offered(
    "depth",
    TEST_DEPTH_URGENCIES.reduce((ms, urgency) => ms + beepIntervalMs(urgency), 0),
  ),
  ...(WEATHER_ENABLED ? [offered("weather", 1600)] : []),
  offered("chime", 400),
  offered("hazard", HAZARD_NOTICE_MS),
  offered("vessel", 1500),
];
