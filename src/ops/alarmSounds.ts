// What every host needs to know of the alarms' sounds.

/** A sound outranks every sound of a lower number. */
export const SOUND_PRIORITY = { alarm: 4, speech: 3, ring: 2, notice: 1 } as const;
