// A priority queue of number pairs: the one with the least key comes out first.

const FIRST_ROOM = 1024;

/**
 * A binary heap in two parallel arrays: the children of place i stand at 2i + 1 and 2i + 2, and no
 * child's key is less than its parent's. Places from `#length` on hold leftovers.
 */
export class MinHeap {
  #keys = new Float64Array(FIRST_ROOM);
  #values = new Float64Array(FIRST_ROOM);
  #length = 0;

  get length(): number {
    return this.#length;
  }

  push(key: number, value: number): void {
    if (this.#length === this.#keys.length) this.#grow();
    // Read after growing, which replaces both arrays; earlier references would write to the old
    // ones.
    const keys = this.#keys;
    const values = this.#values;
    let at = this.#length;
    this.#length = at + 1;
    while (at > 0) {
      const parent = (at - 1) >> 1;
      // Equal keys stop the climb too, so pairs with the same key come out in no promised order.
      if ((keys[parent] as number) <= key) break;
      keys[at] = keys[parent] as number;
      values[at] = values[parent] as number;
      at = parent;
    }
    keys[at] = key;
    values[at] = value;
  }

  /** Not to be asked of an empty heap. */
  pop(): [key: number, value: number] {
    const keys = this.#keys;
    const values = this.#values;
    const least: [number, number] = [keys[0] as number, values[0] as number];
    const length = this.#length - 1;
    this.#length = length;
    // The last pair sinks from the root.
    const key = keys[length] as number;
    const value = values[length] as number;
    let at = 0;
    for (let child = 1; child < length; child = 2 * at + 1) {
      if (child + 1 < length && (keys[child + 1] as number) < (keys[child] as number)) child += 1;
      if ((keys[child] as number) >= key) break;
      keys[at] = keys[child] as number;
      values[at] = values[child] as number;
      at = child;
    }
    // When the only pair is popped, `length` is 0 and this just writes it back to the unused root.
    keys[at] = key;
    values[at] = value;
    return least;
  }

  #grow(): void {
    const room = this.#keys.length * 2;
    const [keys, values] = [this.#keys, this.#values];
    this.#keys = new Float64Array(room);
    this.#values = new Float64Array(room);
    this.#keys.set(keys);
    this.#values.set(values);
  }
}
