// The newest numbers of a stream, as many as it was made for.

export class RecentNumbers {
  count = 0;
  private readonly ring: Float64Array;
  private next = 0;

  constructor(limit: number) {
    this.ring = new Float64Array(limit);
  }

  /** Answers the number that had to go for this one. */
  push(value: number): number | undefined {
    const full = this.count === this.ring.length;
    const dropped = full ? this.ring[this.next] : undefined;
    this.ring[this.next] = value;
    this.next = (this.next + 1) % this.ring.length;
    if (!full) this.count += 1;
    return dropped;
  }

  clear(): void {
    this.count = 0;
    this.next = 0;
  }

  /** In no order. */
  values(): Float64Array {
    return this.ring.subarray(0, this.count);
  }

  least(): number {
    let least = Number.POSITIVE_INFINITY;
    for (let i = 0; i < this.count; i += 1) least = Math.min(least, this.ring[i] as number);
    return least;
  }

  most(): number {
    let most = Number.NEGATIVE_INFINITY;
    for (let i = 0; i < this.count; i += 1) most = Math.max(most, this.ring[i] as number);
    return most;
  }
}
