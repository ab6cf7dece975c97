// Completes a frame that was painted with something missing, for as long as it is wanted.
import { backoffMs } from "../../../src/backoff.ts";
import type { FrameBuild } from "./frameBuild.ts";
import type { FramePainter } from "./framePainter.ts";

const FIRST_RETRY_MS = 2000;
const LONGEST_RETRY_MS = 16_000;
/** The margin is looked up again when no blocks have come for so long, or in the midst of many. */
const QUIET_MS = 2000;
const PATIENCE_MS = 10_000;

export async function retryReads(build: FrameBuild, painter: FramePainter): Promise<void> {
  const { plan, tiles, land, hooks, signal, wake, client } = build;
  let fruitless = 0;
  let retryAt: number | undefined;
  const hurry = () => {
    if (retryAt !== undefined) retryAt = 0;
    wake.ring();
  };
  const ends = [
    client.onLanded((url) => {
      if (tiles.failures.has(url) || tiles.failedContours.has(url)) hurry();
    }),
    followMargin(build),
    hooks.onOnline(hurry),
  ];

  const repaint = async () => {
    // A margin that was looked for in vain changes nothing that the page has not got.
    if (plan.onlyAhead && !tiles.hasFailures && tiles.marginInHand === 0) painter.notePainted();
    else await painter.paint();
  };
  const retry = async () => {
    const { landed } = tiles;
    const { failed } = land;
    tiles.retry();
    await Promise.all([tiles.settled(), failed > 0 && land.retry()]);
    if (tiles.landed === landed && land.failed === failed) {
      fruitless += 1;
      return;
    }
    fruitless = 0;
    await repaint();
  };

  const isOpen = () =>
    tiles.hasFailures || land.failed > 0 || !land.done || tiles.hasOlder || tiles.marginInHand < plan.margin.size;

  try {
    while (hooks.live()) {
      signal.throwIfAborted();
      const hasFailures = tiles.hasFailures || land.failed > 0;
      if (tiles.again.size > 0) {
        tiles.readReplaced();
        await tiles.settled();
        await repaint();
      } else if (painter.isDue) {
        await repaint();
      } else if (hasFailures && retryAt !== undefined && performance.now() >= retryAt) {
        retryAt = undefined;
        await retry();
      } else if (isOpen()) {
        if (hasFailures) retryAt ??= performance.now() + backoffMs(fruitless + 1, FIRST_RETRY_MS, LONGEST_RETRY_MS);
        await wake.next(hasFailures && retryAt !== undefined ? Math.max(0, retryAt - performance.now()) : undefined);
      } else {
        return;
      }
    }
  } finally {
    for (const end of ends) end();
  }
}

/** Looks the margin's tiles up again after blocks have come. Gives a function that ends it. */
function followMargin({ plan, tiles, client }: FrameBuild): () => void {
  if (plan.margin.size === 0) return () => undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let firstAt: number | undefined;
  const end = client.onBlocksLanded(() => {
    const now = performance.now();
    firstAt ??= now;
    clearTimeout(timer);
    timer = setTimeout(
      () => {
        firstAt = undefined;
        void tiles.lookUpMargin();
      },
      Math.max(0, Math.min(QUIET_MS, firstAt + PATIENCE_MS - now)),
    );
  });
  return () => {
    clearTimeout(timer);
    end();
  };
}
