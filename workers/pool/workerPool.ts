// Workers that are started when there is work for them, each with the jobs that it was sent and has not answered.
import { whenMemoryShort } from "../../src/data/tiles/memoryShort.ts";
import { whenCollecting } from "../run/releaseMemory.ts";

/** As much of a worker as a pool needs. */
export type PoolWorker = Pick<Worker, "postMessage" | "onmessage" | "onerror" | "onmessageerror" | "terminate">;

export interface PoolJob<Answer> {
  /** The message, made when a worker is free for it, and the buffers that go with it. */
  ask(): { readonly message: unknown; readonly transfer: Transferable[] };
  answer(answer: Answer): void;
  fail(error: Error): void;
  /** Comes last, after either. */
  ended?(): void;
}

interface PoolOptions<Answer> {
  readonly start: () => PoolWorker;
  readonly most: number;
  readonly next: () => PoolJob<Answer> | undefined;
  /** Errors begin with it. */
  readonly label: string;
  /** Jobs that one worker may have at a time. */
  readonly jobsEach?: number;
  /** All are started before there is work, which then finds them ready. */
  readonly atOnce?: boolean;
}

/** To every worker of a pool, which does not answer it. */
export const COLLECT_GARBAGE = { type: "collect-garbage" } as const;

/** A worker that answers nothing for up to twice as long hangs, or its script never came: neither tells of itself. */
export const SILENCE_MS = 20_000;

/**
 * How many processors the platform tells of. Pools are as large on phones: with one worker in each, a page on four cores
 * as slow as a phone's opened and panned no sooner, and held only 4 to 8 % less memory.
 */
export const cores = (): number => navigator.hardwareConcurrency || 4;

/** Gives a function that starts as many jobs as there is room for. */
export function workerPool<Answer>({
  start,
  most,
  next,
  label,
  jobsEach = 1,
  atOnce = false,
}: PoolOptions<Answer>): () => void {
  const pool = new Map<PoolWorker, PoolJob<Answer>[]>();
  /** Those that owed an answer when last looked at, and have given none since. */
  const silent = new Set<PoolWorker>();
  let isWatched = false;

  const begin = (): [PoolWorker, PoolJob<Answer>[]] => {
    const worker = start();
    const jobs: PoolJob<Answer>[] = [];
    pool.set(worker, jobs);
    worker.onmessage = ({ data }: MessageEvent<Answer>) => {
      silent.delete(worker);
      const job = jobs.shift();
      job?.answer(data);
      pump();
      job?.ended?.();
    };
    worker.onerror = (event) => {
      event.preventDefault();
      lose(worker, event.message || "its worker did not start");
    };
    worker.onmessageerror = () => lose(worker, "its answer could not be read");
    return [worker, jobs];
  };

  const lose = (worker: PoolWorker, reason: string) => {
    const jobs = pool.get(worker) ?? [];
    pool.delete(worker);
    silent.delete(worker);
    worker.terminate();
    for (const job of jobs) job.fail(new Error(`${label}: ${reason}`));
    pump();
    for (const job of jobs) job.ended?.();
  };

  const watch = () => {
    if (!isWatched) setTimeout(look, SILENCE_MS);
    isWatched = true;
  };
  const look = () => {
    isWatched = false;
    for (const [worker, jobs] of [...pool]) {
      if (jobs.length === 0) continue;
      watch();
      if (silent.has(worker)) lose(worker, "its worker does not answer");
      else silent.add(worker);
    }
  };

  const pump = () => {
    for (;;) {
      let least: [PoolWorker, PoolJob<Answer>[]] | undefined;
      for (const entry of pool) if (!least || entry[1].length < least[1].length) least = entry;
      const mayStart = pool.size < most && least?.[1].length !== 0;
      if (!mayStart && (least?.[1].length ?? 0) >= jobsEach) return;
      const job = next();
      if (!job) return;
      try {
        const [worker, jobs] = mayStart || !least ? begin() : least;
        const { message, transfer } = job.ask();
        // This fails where memory runs out: a job that was never sent would be given the next one's answer.
        worker.postMessage(message, transfer);
        jobs.push(job);
        watch();
      } catch (error) {
        job.fail(error instanceof Error ? error : new Error(`${label}: ${error}`));
        job.ended?.();
      }
    }
  };

  whenMemoryShort(() => {
    for (const [worker, jobs] of [...pool]) {
      if (jobs.length > 0) continue;
      pool.delete(worker);
      worker.terminate();
    }
  });
  whenCollecting(() => {
    for (const worker of pool.keys()) worker.postMessage(COLLECT_GARBAGE);
  });
  if (atOnce) while (pool.size < most) begin();
  return pump;
}
