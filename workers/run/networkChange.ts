// Hears of a network that comes or goes: a browser need not tell its workers, but it answers when they ask.
import type { Release } from "../../storage/listeners.ts";

const LOOK_MS = 5000;

export function onNetworkChange(hear: (isOnline: boolean) => void): Release {
  let known = navigator.onLine;
  const timer = setInterval(() => {
    const { onLine } = navigator;
    if (onLine === known) return;
    known = onLine;
    hear(onLine);
  }, LOOK_MS);
  return () => clearInterval(timer);
}
