// One read for all who ask for the same thing. Each may give up alone; when the last one has, the read is called off.

export interface SharedRead<Result> {
  readonly result: Promise<Result>;
  readonly stop: AbortController;
  waiting: number;
}

export type SharedReads<Result> = Map<string, SharedRead<Result>>;

/** `start` is told when nobody waits any more. */
export function sharedRead<Result>(
  reads: SharedReads<Result>,
  key: string,
  start: (stop: AbortSignal) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  if (signal?.aborted) return Promise.reject(signal.reason);
  let read = reads.get(key);
  if (!read) {
    read = begin(reads, key, start);
    reads.set(key, read);
  }
  return wait(reads, key, read, signal);
}

function begin<Result>(
  reads: SharedReads<Result>,
  key: string,
  start: (stop: AbortSignal) => Promise<Result>,
): SharedRead<Result> {
  const stop = new AbortController();
  const read: SharedRead<Result> = { result: start(stop.signal), stop, waiting: 0 };
  const ended = () => {
    if (reads.get(key) === read) reads.delete(key);
  };
  read.result.then(ended, ended);
  return read;
}

function wait<Result>(
  reads: SharedReads<Result>,
  key: string,
  read: SharedRead<Result>,
  signal: AbortSignal | undefined,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    let waits = true;
    const leave = () => {
      if (!waits) return false;
      waits = false;
      read.waiting -= 1;
      signal?.removeEventListener("abort", cancel);
      return true;
    };
    const cancel = () => {
      leave();
      reject(signal?.reason);
      if (read.waiting > 0) return;
      // Somebody else may ask for the same before this task ends.
      setTimeout(() => {
        if (read.waiting > 0 || reads.get(key) !== read) return;
        reads.delete(key);
        read.stop.abort();
      });
    };
    read.waiting += 1;
    signal?.addEventListener("abort", cancel, { once: true });
    read.result.then(
      (result) => leave() && resolve(result),
      (error: unknown) => leave() && reject(error),
    );
  });
}
