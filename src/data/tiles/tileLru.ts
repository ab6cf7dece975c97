// Decoded tiles by key, bounded by what they weigh. Those not used for longest go first, pinned ones last.

/** What an entry weighs besides its key and body. */
export const ENTRY_BYTES = 64;

const bodyBytes = (value: unknown): number => (ArrayBuffer.isView(value) ? value.byteLength : 0);

export class TileLru<Value> {
  /** Oldest first. */
  readonly #entries = new Map<string, { readonly value: Value; readonly cost: number }>();
  readonly #bodyBytes: (value: Value) => number;
  #pinned: ReadonlySet<string> = new Set();
  #bytes = 0;
  #pinnedBytes = 0;

  /** `body` measures a value; without it a byte array counts with its length and anything else with nothing. */
  constructor(body: (value: Value) => number = bodyBytes) {
    this.#bodyBytes = body;
  }

  get size(): number {
    return this.#entries.size;
  }

  get bytes(): number {
    return this.#bytes;
  }

  get pinnedBytes(): number {
    return this.#pinnedBytes;
  }

  keys(): IterableIterator<string> {
    return this.#entries.keys();
  }

  has(key: string): boolean {
    return this.#entries.has(key);
  }

  /** Does not count as use. */
  get(key: string): Value | undefined {
    return this.#entries.get(key)?.value;
  }

  /** Never lets anything go: call `trim` for that. */
  set(key: string, value: Value): void {
    this.delete(key);
    const cost = ENTRY_BYTES + 2 * key.length + this.#bodyBytes(value);
    this.#entries.set(key, { value, cost });
    this.#weigh(key, cost);
  }

  /** Makes an entry the newest. */
  touch(key: string): Value | undefined {
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    return entry.value;
  }

  /** Exactly these keys are pinned from now on, held or not. */
  pin(keys: Iterable<string>): void {
    this.#pinned = new Set(keys);
    this.#pinnedBytes = 0;
    for (const key of this.#pinned) this.#pinnedBytes += this.#entries.get(key)?.cost ?? 0;
  }

  delete(key: string): void {
    const entry = this.#entries.get(key);
    if (!entry) return;
    this.#entries.delete(key);
    this.#weigh(key, -entry.cost);
  }

  /** The keys stay pinned. */
  clear(): void {
    this.#entries.clear();
    this.#bytes = 0;
    this.#pinnedBytes = 0;
  }

  /** Lets entries go until they weigh no more than the budget. With `pinnedBytes` as the budget the pinned ones stay. */
  trim(budget: number): void {
    for (const pinnedToo of [false, true]) {
      for (const key of this.#entries.keys()) {
        if (this.#bytes <= budget) return;
        if (pinnedToo || !this.#pinned.has(key)) this.delete(key);
      }
    }
  }

  #weigh(key: string, cost: number): void {
    this.#bytes += cost;
    if (this.#pinned.has(key)) this.#pinnedBytes += cost;
  }
}
