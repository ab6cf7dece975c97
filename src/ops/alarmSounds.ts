// What every host needs to know of the alarms' sounds.
import { clamp, isFiniteNumber } from "../numbers.ts";

/** A sound outranks every sound of a lower number. */
export const SOUND_PRIORITY = { alarm: 4, speech: 3, ring: 2, notice: 1 } as const;

/** The quietest that the anchor siren may be set to: it must wake someone. */
const SIREN_LEVEL_MIN = 0.2;

/** The anchor siren's level out of anything; the full one where none is given. */
export const sirenLevelOf = (value: unknown): number => (isFiniteNumber(value) ? clamp(value, SIREN_LEVEL_MIN, 1) : 1);
