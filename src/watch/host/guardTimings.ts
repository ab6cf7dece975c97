// The timings and limits that every host shares for watching over the core, and the watches' own.

/** Without a judgement, or without a fix, for longer than this a watch has stopped. */
export const STALL_MS = 120_000;
/** The second and last chime of a stopped watch, after its first. */
export const STALL_REMINDER_MS = 900_000;

/** A core that sounds is called every few seconds: one that was not for so long has slept, and nobody heard it. */
export const SLEPT_MS = 10_000;

const INPUT_MAX_BYTES = 512 * 1024;

export const GUARDS = {
  /** A core silent for longer than this is stale: its alarm is withdrawn and the line of a dead core shown. */
  staleMs: 30_000,
  /** From here on it is dead, and the prepared chime may sound. */
  deadMs: STALL_MS,
  reminderMs: STALL_REMINDER_MS,
  /** A phone cuts a drag siren that has sounded for this long. */
  sirenBackstopMs: 135_000,
  /** A step that takes longer is a failure. */
  stepBudgetMs: 5000,
  /** How often a host asks its guard. */
  pollMs: 5000,
  /** A page's renderer that dies again this soon after it was made anew waits this out. */
  rendererRecoveryMs: 10_000,
  /** The most bytes of JSON that one input may have. */
  inputMaxBytes: INPUT_MAX_BYTES,
  /** The most bytes of inputs that a phone hands the core in one turn; one input may always go. */
  turnMaxBytes: 2 * INPUT_MAX_BYTES,
  /** A start that a phone's service has not taken by then has failed. */
  startTimeoutMs: 10_000,
  /** The rate of this device's GPS that the drag judge is tuned to. */
  fixIntervalMs: 1000,
} as const;
