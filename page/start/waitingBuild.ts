// Takes a newer build of the page that waits: at the start nobody loses anything by it, unless a watch is set.
import { isWatchMarked } from "../core/watchMark.ts";
import { letTakeOver } from "../platform/letTakeOver.ts";

/** The worker of before may still have something to finish. */
const TAKE_MS = 3000;

/** Does not resolve when the page is loaded anew. */
export async function takeWaitingBuild(): Promise<void> {
  const workers = navigator.serviceWorker;
  if (!workers?.controller || isWatchMarked()) return;
  const waiting = (await workers.getRegistration())?.waiting;
  if (!waiting) return;
  const reload = () => {
    // Later than thought: meanwhile an anchor may be down.
    if (!isWatchMarked()) location.reload();
  };
  workers.addEventListener("controllerchange", reload, { once: true });
  letTakeOver(waiting);
  await new Promise((resolve) => setTimeout(resolve, TAKE_MS));
}
