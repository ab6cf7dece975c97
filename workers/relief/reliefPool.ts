// Hands blocks to the tracing workers, the one nearest to what the user looks at first.
import { blockDistance } from "../../src/chart/hachure/plateGrid.ts";
import type { BlockResult, BlockToTrace } from "../../src/chart/hachure/traceBlock.ts";
import { cores, type PoolJob, type PoolWorker, workerPool } from "../pool/workerPool.ts";

/** A place in the world's width, from its north-west corner. */
export type Focus = readonly [x: number, y: number];

/** Rejects with the signal's reason when the job has not begun by then. */
export type TraceBlocks = (job: BlockToTrace, signal: AbortSignal) => Promise<BlockResult>;

interface ReliefPoolOptions {
  readonly start: () => PoolWorker;
  readonly size: number;
  readonly focus: () => Focus | undefined;
  /** Nothing, or what to wait for before the next block. */
  readonly pause: () => Promise<void> | undefined;
}

/** By the device's memory in GiB: one with little room traces with fewer. */
export const reliefPoolSize = (room = 4): number => Math.max(1, Math.min(4, room, cores() - 2));

interface TraceJob extends PoolJob<BlockResult> {
  readonly job: BlockToTrace;
  readonly signal: AbortSignal;
}

export function reliefPool({ start, size, focus, pause }: ReliefPoolOptions): TraceBlocks {
  let queue: TraceJob[] = [];
  let isPaused = false;

  const next = (): TraceJob | undefined => {
    const dropped = queue.filter(({ signal }) => signal.aborted);
    if (dropped.length > 0) queue = queue.filter(({ signal }) => !signal.aborted);
    for (const { fail, signal } of dropped) fail(signal.reason);
    if (queue.length === 0 || isPaused) return undefined;
    const wait = pause();
    if (wait) {
      isPaused = true;
      void wait.then(() => {
        isPaused = false;
        pump();
      });
      return undefined;
    }
    const at = focus();
    let nearest = 0;
    if (at) {
      const distances = queue.map(({ job }) => blockDistance({ x: job.bx, y: job.by }, at));
      nearest = distances.indexOf(Math.min(...distances));
    }
    return queue.splice(nearest, 1)[0];
  };
  const pump = workerPool({ start, most: size, next, label: "relief worker" });

  return (job, signal) =>
    new Promise((resolve, reject) => {
      queue.push({
        job,
        signal,
        ask: () => ({ message: job, transfer: [job.win.buffer, job.sea.buffer, job.prior.buffer] }),
        answer: resolve,
        fail: reject,
      });
      pump();
    });
}
