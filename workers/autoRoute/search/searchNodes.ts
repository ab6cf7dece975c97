// The cells that a search has met, in flat arrays: a search meets millions, and a map of records would take most of its time.
import { MinHeap } from "../../../src/data/minHeap.ts";

const FIRST_ROOM = 4096;
const HIGH = 2 ** 32;

export class SearchNodes {
  /** Cell ids pass 32 bits at the finest zooms. */
  ids = new Float64Array(FIRST_ROOM);
  cost = new Float64Array(FIRST_ROOM);
  /** The slot that a node was reached from; -1 at the start. */
  parent = new Int32Array(FIRST_ROOM);
  closed = new Uint8Array(FIRST_ROOM);
  /** How long the way has led on in one manner; present only when asked for. */
  run: Float64Array | null;
  size = 0;
  /** Open nodes by what a way through them would cost at least. */
  readonly open = new MinHeap();
  /** Slot + 1 by the hash of the id, with half of the places free; 0 is a free one. */
  #places = new Int32Array(FIRST_ROOM * 2);

  constructor({ withRun = false }: { readonly withRun?: boolean } = {}) {
    this.run = withRun ? new Float64Array(FIRST_ROOM) : null;
  }

  /** The slot of a cell; -1 for one that was not met. */
  find(id: number): number {
    const places = this.#places;
    const ids = this.ids;
    const mask = places.length - 1;
    let at = hashOf(id) & mask;
    for (let slot = places[at] as number; slot !== 0; slot = places[at] as number) {
      if (ids[slot - 1] === id) return slot - 1;
      at = (at + 1) & mask;
    }
    return -1;
  }

  /** For a cell that was not met before. Answers its slot. */
  add(id: number, cost: number, parent: number): number {
    if (this.size === this.ids.length) this.#grow();
    const slot = this.size++;
    this.ids[slot] = id;
    this.cost[slot] = cost;
    this.parent[slot] = parent;
    this.#place(id, slot);
    return slot;
  }

  #place(id: number, slot: number): void {
    const places = this.#places;
    const mask = places.length - 1;
    let at = hashOf(id) & mask;
    while (places[at] !== 0) at = (at + 1) & mask;
    places[at] = slot + 1;
  }

  #grow(): void {
    const room = this.ids.length * 2;
    const grown = <A extends Float64Array | Int32Array | Uint8Array>(to: A, from: A): A => {
      to.set(from);
      return to;
    };
    this.ids = grown(new Float64Array(room), this.ids);
    this.cost = grown(new Float64Array(room), this.cost);
    this.parent = grown(new Int32Array(room), this.parent);
    this.closed = grown(new Uint8Array(room), this.closed);
    this.run = this.run && grown(new Float64Array(room), this.run);
    this.#places = new Int32Array(room * 2);
    for (let slot = 0; slot < this.size; slot++) this.#place(this.ids[slot] as number, slot);
  }
}

/** Neighbours have ids close together: their places must not be. */
function hashOf(id: number): number {
  let hash = (id | 0) ^ Math.imul((id / HIGH) | 0, 0x9e3779b1);
  hash = Math.imul(hash ^ (hash >>> 16), 0x85ebca6b);
  return (hash ^ (hash >>> 13)) >>> 0;
}
