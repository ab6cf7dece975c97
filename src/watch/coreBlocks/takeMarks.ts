// Remembers the takes of blocks that began and never ended: a block that kills the engine is not taken over and over.
import { isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { DAY_MS, RECHECK_MS, type TakeMark } from "./blockUse.ts";
import type { UseStore } from "./useStore.ts";

const TAKE_TRIES = 2;
const TAKE_DIED = "the engine died taking it";

export class TakeMarks {
  readonly #store: UseStore;
  #read: Map<string, TakeMark> | undefined;

  constructor(store: UseStore) {
    this.#store = store;
  }

  get #marks(): Map<string, TakeMark> {
    this.#read ??= marksOf(this.#store.json(this.#store.keys.taking));
    return this.#read;
  }

  /** Why the block is not to be taken for now, if so. A day after the last try it may be taken again. */
  refusal(id: string, t: number): string | undefined {
    const mark = this.#marks.get(id);
    if (!mark || mark.n < TAKE_TRIES) return undefined;
    if (t - mark.at <= RECHECK_MS && mark.at - t <= DAY_MS) return `${TAKE_DIED} ${mark.n} times`;
    this.ended(id);
    return undefined;
  }

  begin(id: string, t: number): void {
    this.#marks.set(id, { n: (this.#marks.get(id)?.n ?? 0) + 1, at: t });
    this.#write();
  }

  ended(id: string): void {
    if (this.#marks.delete(id)) this.#write();
  }

  #write(): void {
    const { keys } = this.#store;
    if (this.#marks.size === 0) this.#store.delete(keys.taking);
    else this.#store.put(keys.taking, JSON.stringify(Object.fromEntries(this.#marks)));
  }
}

function marksOf(json: unknown): Map<string, TakeMark> {
  const isMark = (item: [string, unknown]): item is [string, TakeMark] =>
    isRecord(item[1]) && isFiniteNumber(item[1].n) && isFiniteNumber(item[1].at);
  return new Map(isRecord(json) ? Object.entries(json).filter(isMark) : []);
}
