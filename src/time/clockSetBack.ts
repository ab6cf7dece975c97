// Tells a reading that comes late from a clock that was set back.

/** No reading that is still in use is this much older than the one before it. */
const LATE_MAX_MS = 10_000;

/** What is kept from before such a step lies in the future and would outlast every new reading. */
export function clockSetBack(lastMs: number, nextMs: number): boolean {
  return nextMs < lastMs - LATE_MAX_MS;
}
