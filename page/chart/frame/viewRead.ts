// Reads something for the chart's view: when the view rests, and again while it fails.
import { backoffMs } from "../../../src/backoff.ts";
import { type Bbox, bboxCovers } from "../../../src/geo.ts";

const REST_MS = 250;
/** The box that is read is larger than the view by this part of it on each side. */
const MARGIN = 0.5;
const RETRY_MS = { first: 5000, cap: 60_000 } as const;

interface ViewRead {
  /** Once the view has been at rest for a moment. */
  schedule(): void;
  /** At once, when the view has left what was read. */
  follow(view: Bbox): void;
  /** What failed may work now. */
  recovered(): void;
}

function padded([west, south, east, north]: Bbox, part: number): Bbox {
  const [dx, dy] = [(east - west) * part, (north - south) * part];
  return [west - dx, Math.max(-90, south - dy), east + dx, Math.min(90, north + dy)];
}

/** `read` answers whether it succeeded. */
export function createViewRead(
  viewBbox: () => Bbox,
  read: (box: Bbox, signal: AbortSignal) => Promise<boolean>,
): ViewRead {
  let restTimer: ReturnType<typeof setTimeout> | undefined;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  let failures = 0;
  let running: AbortController | null = null;
  let lastBox: Bbox | null = null;

  async function run(): Promise<void> {
    clearTimeout(retryTimer);
    running?.abort();
    const abort = new AbortController();
    running = abort;
    lastBox = padded(viewBbox(), MARGIN);
    const isRead = await read(lastBox, abort.signal).catch((error: unknown) => {
      if (!abort.signal.aborted) console.warn("view read failed", error);
      return false;
    });
    if (running !== abort) return;
    running = null;
    failures = isRead ? 0 : failures + 1;
    if (!isRead) retryTimer = setTimeout(() => void run(), backoffMs(failures, RETRY_MS.first, RETRY_MS.cap));
  }

  function schedule(): void {
    clearTimeout(restTimer);
    restTimer = setTimeout(() => void run(), REST_MS);
  }

  return {
    schedule,
    follow(view) {
      if (!lastBox || !bboxCovers(lastBox, padded(view, MARGIN / 2))) void run();
    },
    recovered() {
      if (failures === 0) return;
      failures = 0;
      schedule();
    },
  };
}
