// Ids that sort by the order in which the page made them.
import { uuidv7 } from "../../src/uuidv7.ts";

/** Several ids of one moment take the milliseconds after it. A clock that was set back is followed. */
const AHEAD_MAX_MS = 1000;
let lastMs = 0;

export function timeId(): string {
  const now = Date.now();
  lastMs = lastMs - now > AHEAD_MAX_MS ? now : Math.max(now, lastMs + 1);
  return uuidv7(lastMs, (count) => crypto.getRandomValues(new Uint8Array(count)));
}
