// The core's view of its store: it reads what it wrote at once, and the writes follow in order behind its step.

/** A store whose `put` answers whether the write would survive a power cut. */
export interface DurableKv {
  get(key: string): string | undefined;
  put(key: string, value: string | null): boolean;
}

/** Whether the value is there already. One that cannot be read is written anew. */
export function holds(store: { get(key: string): string | null | undefined }, key: string, value: string | null) {
  try {
    return (store.get(key) ?? null) === value;
  } catch {
    return false;
  }
}

export class OrderedAsyncKv {
  private readonly store: DurableKv;
  private readonly latest = new Map<string, string | null>();
  /** What the store has not kept yet, the newest last. A value that failed is tried again with every later write. */
  private readonly unkept = new Map<string, string | null>();
  private readonly writes = new Set<Promise<void>>();
  private tail: Promise<unknown> = Promise.resolve();

  constructor(store: DurableKv) {
    this.store = store;
  }

  get(key: string): string | null {
    let value = this.latest.get(key);
    if (value === undefined) {
      value = this.store.get(key) ?? null;
      this.latest.set(key, value);
    }
    return value;
  }

  /** Always true: a write that fails is told by the barrier. */
  put(key: string, value: string | null): boolean {
    if (holds(this, key, value)) return true;
    this.latest.set(key, value);
    this.queue(() => this.write(key, value));
    return true;
  }

  /** Tries once more what could not be kept, for a host that has just seen the store work again. As `barrier`. */
  retry(): Promise<void> | undefined {
    if (this.unkept.size === 0 || this.writes.size > 0) return undefined;
    this.queue(() => this.writeUnkept());
    return this.barrier();
  }

  /** A wait until all writes in flight have settled, which fails when one of them did; nothing when there are none. */
  barrier(): Promise<void> | undefined {
    if (this.writes.size === 0) return undefined;
    return Promise.allSettled(this.writes).then((outcomes) => {
      for (const outcome of outcomes) if (outcome.status === "rejected") throw outcome.reason;
    });
  }

  /** Runs the write as soon as the caller's work has returned: no timer, which a quitting process would not wait for. */
  private queue(write: () => void): void {
    const settled = this.tail.then(write);
    this.writes.add(settled);
    this.tail = settled.catch(() => {}).then(() => this.writes.delete(settled));
  }

  private write(key: string, value: string | null): void {
    this.unkept.delete(key);
    this.unkept.set(key, value);
    this.writeUnkept();
  }

  private writeUnkept(): void {
    for (const [key, value] of this.unkept) if (this.store.put(key, value)) this.unkept.delete(key);
    const [lost] = this.unkept.keys();
    if (lost !== undefined) throw new Error(`watch core kv not kept: ${lost}`);
  }
}
