// Takes each numbered frame of a device once, in whatever order frames come.

/** How far behind the newest frame of its device one may come, in numbers. */
const REORDER_WINDOW = 1024;
/** A copy this close to the newest frame has just come by another way. An older one may be a recording. */
const DUP_CREDIT_WINDOW = 8;
/** Devices whose numbers are remembered. */
const SENDERS_KEPT = 64;

export class ReplayWindow {
  /** The highest number taken from each device when this began. Which of those below it had come is forgotten. */
  private readonly floors: ReadonlyMap<string, number>;
  private readonly highs: Map<string, number>;
  private readonly taken = new Map<string, Set<number>>();

  constructor(highWaters: Readonly<Record<string, number>>) {
    this.floors = new Map(Object.entries(highWaters));
    this.highs = new Map(this.floors);
  }

  /** The highest number taken from each device. */
  get highWaters(): Readonly<Record<string, number>> {
    return Object.fromEntries(this.highs);
  }

  /** "new": it is taken now. "copy": it was taken a moment ago. "old": it is refused. */
  take(device: string, seq: number): "new" | "copy" | "old" {
    const high = this.highs.get(device) ?? 0;
    if (this.isNew(device, seq, high)) return "new";
    return seq > high - DUP_CREDIT_WINDOW ? "copy" : "old";
  }

  private isNew(device: string, seq: number, high: number): boolean {
    if (seq <= (this.floors.get(device) ?? 0) || seq <= high - REORDER_WINDOW) return false;
    const taken = this.takenFrom(device);
    if (taken.has(seq)) return false;
    taken.add(seq);
    if (seq > high) {
      this.highs.set(device, seq);
      dropOldest(this.highs);
      // Nearly in their order: a number that waits behind a later one goes soon after it.
      for (const number of taken) {
        if (number > seq - REORDER_WINDOW) break;
        taken.delete(number);
      }
    }
    return true;
  }

  private takenFrom(device: string): Set<number> {
    let taken = this.taken.get(device);
    if (!taken) {
      taken = new Set();
      this.taken.set(device, taken);
      dropOldest(this.taken);
    }
    return taken;
  }
}

function dropOldest(kept: Map<string, unknown>): void {
  for (const device of kept.keys()) {
    if (kept.size <= SENDERS_KEPT) return;
    kept.delete(device);
  }
}
