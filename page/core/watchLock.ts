// One tab of a browser watches. The others wait until it closes or gives up, and hear whether it still does.
import { WATCH_PULSE } from "../../src/coreHost/watchPulse.ts";

const NAME = "quillomarn-watch-core";

/** A page that was loaded anew gets the lock of the one before it within this time. */
const HAND_OVER_MS = 1500;
const CHECK_MS = 5000;
/** Timers of a hidden page may rest for a minute. A longer pause was the device's sleep, the other tab's too. */
export const ASLEEP_MS = 75_000;

export type OtherTab = "watches" | "silent";

/**
 * Resolves when this page holds the watch, for as long as it lives or until it calls what it is answered. `others` is
 * called when another tab has it, and whenever that falls silent or speaks again.
 */
export function holdWatch(others: (tab: OtherTab) => void): Promise<() => void> {
  // Without locks, in an insecure context, there is no private storage either: the worker says so.
  if (!("locks" in navigator)) return Promise.resolve(() => {});
  return new Promise((resolve, reject) => {
    let stopHearing = () => {};
    const waiting = setTimeout(() => {
      stopHearing = hearPulse(others);
    }, HAND_OVER_MS);
    const over = () => {
      clearTimeout(waiting);
      stopHearing();
    };
    const hold = () => {
      over();
      return new Promise<void>((release) => resolve(release));
    };
    navigator.locks.request(NAME, hold).catch((error) => {
      over();
      reject(error);
    });
  });
}

function hearPulse(tell: (tab: OtherTab) => void): () => void {
  const channel = new BroadcastChannel(WATCH_PULSE.channel);
  let heardM = performance.now();
  let checkedM = heardM;
  let isSilent = false;
  const judge = () => {
    const m = performance.now();
    if (m - checkedM > ASLEEP_MS) heardM = m;
    checkedM = m;
    const wasSilent = isSilent;
    isSilent = m - heardM > WATCH_PULSE.silentMs;
    if (isSilent !== wasSilent) tell(isSilent ? "silent" : "watches");
  };
  channel.onmessage = () => {
    heardM = performance.now();
    judge();
  };
  const timer = setInterval(judge, CHECK_MS);
  tell("watches");
  return () => {
    clearInterval(timer);
    channel.close();
  };
}
