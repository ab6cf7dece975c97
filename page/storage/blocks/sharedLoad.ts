// One load for all who want the same thing at the same time.

interface Load<Value> {
  readonly value: Promise<Value>;
  readonly abort: AbortController;
  waiting: number;
}

/** The loads under way, by key. */
export type LoadTable<Value> = Map<string, Load<Value>>;

/** A caller's signal ends its own wait; the load itself ends when nobody waits for it any more. */
export async function sharedLoad<Value>(
  table: LoadTable<Value>,
  key: string,
  load: (signal: AbortSignal) => Promise<Value>,
  signal?: AbortSignal,
): Promise<Value> {
  signal?.throwIfAborted();
  const shared = table.get(key) ?? begin(table, key, load);
  shared.waiting += 1;
  let cancel = () => {};
  const cancelled = new Promise<never>((_, reject) => {
    cancel = () => reject(signal?.reason);
    signal?.addEventListener("abort", cancel, { once: true });
  });
  try {
    return await Promise.race([shared.value, cancelled]);
  } finally {
    signal?.removeEventListener("abort", cancel);
    shared.waiting -= 1;
    if (shared.waiting === 0 && table.get(key) === shared) {
      table.delete(key);
      shared.abort.abort();
    }
  }
}

function begin<Value>(
  table: LoadTable<Value>,
  key: string,
  load: (signal: AbortSignal) => Promise<Value>,
): Load<Value> {
  const abort = new AbortController();
  const value = load(abort.signal);
  const shared = { value, abort, waiting: 0 };
  table.set(key, shared);
  const end = () => {
    if (table.get(key) === shared) table.delete(key);
  };
  value.then(end, end);
  return shared;
}
