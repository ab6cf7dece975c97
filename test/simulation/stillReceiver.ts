// A GPS receiver that stands still: it tells for ever where it was when it began.
import { startReceiver } from "./madeReceiver.ts";
import type { StutteringLink } from "./stutteringLink.ts";
import type { Air } from "./world.ts";

/** Its own name. */
export const STILL = "GL";

/**
 * By then the boat's own receiver has spoken, and an anchor is set: whoever speaks first is taken for the boat's, and only
 * with an anchor does a core that starts anew still know who that was.
 */
const FIRST_MS = 25_000;
/** When the faults of a run are over: from then on nothing but the receivers themselves may confuse the core. */
const QUIET_M = 125_000;

export function startStillReceiver(air: Air, link: StutteringLink, source: string): void {
  const { clock, random, boat, reception } = air;
  const startMs = random.whole(FIRST_MS, QUIET_M + 60_000);
  clock.set(() => {
    const here = { ...boat.at(clock.m), speedMps: 0 };
    startReceiver(air, link, { talker: STILL, source, seen: () => reception.seen() && here });
  }, startMs);
}
