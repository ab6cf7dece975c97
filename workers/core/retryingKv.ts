// The core's store where every write is over when it returns: it says whether it was kept, and what was not is tried
// again with every later write.
import { type DurableKv, holds } from "../../src/coreHost/orderedAsyncKv.ts";

export class RetryingKv implements DurableKv {
  private readonly store: DurableKv;
  /** The newest values that the store has not taken. */
  private readonly unkept = new Map<string, string | null>();
  private news: Promise<void> | undefined;

  constructor(store: DurableKv) {
    this.store = store;
  }

  /** The core reads back what it wrote, kept or not. */
  get(key: string): string | undefined {
    const value = this.unkept.get(key);
    return value === undefined ? this.store.get(key) : (value ?? undefined);
  }

  put(key: string, value: string | null): boolean {
    // Parts also put what did not change, and each write costs a flush.
    if (!this.unkept.has(key) && holds(this.store, key, value)) return true;
    const failing = this.unkept.size > 0;
    this.unkept.delete(key);
    if (!this.store.put(key, value)) this.unkept.set(key, value);
    else if (failing) this.retry();
    this.note(failing);
    return !this.unkept.has(key);
  }

  /** The store has just worked for another writer. */
  worked(): void {
    if (this.unkept.size === 0) return;
    this.retry();
    this.note(true);
  }

  /** For the core's host: a wait that fails after a write that was not kept, and succeeds when all are kept again. */
  outcome(): Promise<void> | undefined {
    const { news } = this;
    this.news = undefined;
    return news;
  }

  private retry(): void {
    for (const [key, value] of this.unkept) {
      if (!this.store.put(key, value)) return;
      this.unkept.delete(key);
    }
  }

  private note(wasFailing: boolean): void {
    const [lost] = this.unkept.keys();
    if (lost === undefined) {
      if (wasFailing) this.news = Promise.resolve();
      return;
    }
    this.news = Promise.reject(new Error(`watch core kv not kept: ${lost}`));
    // Its host hears it when the step is over.
    this.news.catch(() => {});
  }
}
