// One tab of a browser watches. The others wait until it closes.

const NAME = "quillomarn-watch-core";

/** A page that was loaded anew gets the lock of the one before it within this time. */
const HAND_OVER_MS = 1500;

/** Resolves when this page holds the watch, for as long as it lives. `others` is called when another tab has it. */
export function holdWatch(others: () => void): Promise<void> {
  // Without locks, in an insecure context, there is no private storage either: the worker says so.
  if (!("locks" in navigator)) return Promise.resolve();
  return new Promise((resolve, reject) => {
    const waiting = setTimeout(others, HAND_OVER_MS);
    const forLife = () => {
      clearTimeout(waiting);
      resolve();
      return new Promise<never>(() => {});
    };
    navigator.locks.request(NAME, forLife).catch((error) => {
      clearTimeout(waiting);
      reject(error);
    });
  });
}
