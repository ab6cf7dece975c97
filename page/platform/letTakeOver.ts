// Lets a newer build's worker take over from the one that answers this page.

const AGAIN_MS = 1000;

export function letTakeOver(waiting: ServiceWorker): void {
  if (waiting.state !== "installed") return;
  // The newer one waits until this one has nothing left to do, and this one keeps its writes for a quiet moment.
  navigator.serviceWorker.controller?.postMessage({ type: "GIVE_WAY" });
  waiting.postMessage({ type: "SKIP_WAITING" });
  // Browsers now and then miss that moment, and then wait for ever.
  setTimeout(() => letTakeOver(waiting), AGAIN_MS);
}
