// Lets a newer build's worker take over from the one that answers this page.

export function letTakeOver(waiting: ServiceWorker): void {
  waiting.postMessage({ type: "SKIP_WAITING" });
  // It waits until the worker of before has nothing left to do, and that one keeps its writes for a quiet moment.
  navigator.serviceWorker.controller?.postMessage({ type: "GIVE_WAY" });
}
