// Has the page and its workers give memory back. What is let go of when it runs short is registered with
// `whenMemoryShort`; here is who notices.
import { letGo } from "../../src/data/tiles/memoryShort.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";

/** One lack of memory shows in many failures. */
const AGAIN_MS = 30_000;
/** A page that was out of sight for so long may as well tidy up. */
const HIDDEN_MS = 60_000;

const collecting = new Listeners<void>();

/** Hears when nobody minds that the platform looks for what is not held any more. */
export function onCollectGarbage(hear: () => void): Release {
  return collecting.add(hear);
}

let toldMs = Number.NEGATIVE_INFINITY;

/** Browsers don't tell that memory runs short: the first to know is who asked for some in vain. */
export function noteFailure(message: string, nowMs = performance.now()): void {
  if (!/allocat|out of memory/i.test(message) || nowMs - toldMs < AGAIN_MS) return;
  toldMs = nowMs;
  console.warn("memory runs short:", message);
  try {
    letGo();
  } catch (error) {
    reportError(error);
  }
}

export function watchSight(page: Document = document): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  page.addEventListener("visibilitychange", () => {
    clearTimeout(timer);
    if (page.hidden) timer = setTimeout(() => collecting.tell(), HIDDEN_MS);
  });
}
