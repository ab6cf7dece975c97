// The files that a use asks its page for, as the page sees them, and which job each answer belongs to.
import { type BlockAsk, isPin, MANIFEST_ASK, type ReadJob } from "./blockUse.ts";

/** Open asks for the use's own reads, and as many for saved areas. */
export const ASK_MAX = 8;
/** The page answered something so long after an ask, but not the ask: its answer was lost on the way. */
const LOST_MS = 60_000;

interface OpenAsk {
  readonly id: string;
  readonly job: ReadJob;
  readonly openedM: number;
}

export class PageAsks {
  /** By the file's id, in the order opened. */
  readonly #open = new Map<string, OpenAsk>();
  #manifest: string | undefined;
  /** As last published: the same list until it changes. */
  list: readonly BlockAsk[] = [];

  has(key: string): boolean {
    return this.#open.has(key);
  }

  open(id: string, job: ReadJob, m: number): void {
    this.#open.set(job.key, { id, job, openedM: m });
  }

  /** Closes an ask and gives its job; nothing for an ask that is not open. */
  close(id: string): ReadJob | undefined {
    for (const { id: open, job } of this.#open.values()) {
      if (open !== id) continue;
      this.#open.delete(job.key);
      return job;
    }
    return undefined;
  }

  closeAll(): void {
    this.#open.clear();
    this.#manifest = undefined;
  }

  /** Drops asks that nobody waits for any more, and those whose answer was lost. */
  keepWanted(queue: ReadonlyMap<string, ReadJob>, pageAnsweredM: number): void {
    for (const [key, { job, openedM }] of this.#open) {
      const wanted = queue.get(key);
      if (!wanted || isPin(wanted) !== isPin(job) || pageAnsweredM - openedM > LOST_MS) this.#open.delete(key);
    }
  }

  jobs(): ReadJob[] {
    return Array.from(this.#open.values(), ({ job }) => job);
  }

  // The page's manifest

  openManifest(id: string): void {
    this.#manifest = id;
  }

  /** Whether the ask was the open one for the manifest, which is closed now. */
  closeManifest(id = this.#manifest): boolean {
    if (id === undefined || id !== this.#manifest) return false;
    this.#manifest = undefined;
    return true;
  }

  publish(): void {
    const asks = [...this.#open.values()];
    const own = asks.filter(({ job }) => !isPin(job));
    const pins = asks.filter(({ job }) => isPin(job));
    const next: BlockAsk[] = [...own, ...pins].map(({ id, job }) => ({ id, block: job.key }));
    if (this.#manifest !== undefined) next.unshift({ id: this.#manifest, block: MANIFEST_ASK });
    const isSame = next.length === this.list.length && next.every(({ id }, i) => id === this.list[i]?.id);
    if (!isSame) this.list = next;
  }
}
