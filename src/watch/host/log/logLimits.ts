// How much a phone keeps of its logs, and how much it hands to the script that decides about them. A phone reads this
// record from the script's first line too.

const DAY_MS = 86_400_000;
const MIB = 1024 * 1024;

export const LOG_LIMITS = {
  /** A sent log may go when it is older. */
  keepMs: 7 * DAY_MS,
  /** Of one file. */
  segmentBytes: 8 * MIB,
  alarmBytes: 64 * MIB,
  tapeBytes: 64 * MIB,
  tapeDayBytes: 64 * MIB,
  /** Beyond these also logs go that were never sent. */
  nmeaLastResortBytes: 512 * MIB,
  alarmLastResortBytes: 512 * MIB,
  tapeLastResortBytes: 2048 * MIB,
  freeSpaceLowBytes: 512 * MIB,
  freeSpaceFloorBytes: 128 * MIB,
  costIntervalMs: 60_000,
  costKinds: 48,
  costKindChars: 64,
  /** Counts every kind of step past those limits. */
  costOtherKind: "other",
  /** Places in the list of costs: the nine stages come first, behind these the kinds of steps. */
  costTimers: 9,
  costQueue: 10,
  costSteps: 11,
  costSlots: 60,
  /** Folders that no build writes any more: the phone deletes exactly these. */
  filesDirOrphans: ["alarm-log-oversize"],
  handoffJobs: 2048,
  handoffChars: 8 * MIB,
  diaryBytes: MIB,
  diaryLineBytes: 16 * 1024,
  /** Marks the rows that also go into the phone's diary. */
  diaryFlag: 4,
} as const;
