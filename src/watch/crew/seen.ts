// The keys met lately: tells whether one is met for the first time.

export class Seen {
  private readonly max: number;
  /** In the order in which they were first met. */
  private readonly keys = new Set<string>();

  constructor(max: number) {
    this.max = max;
  }

  /** Whether the key is new; it is held from then on, and beyond the capacity the oldest is forgotten. */
  fresh(key: string): boolean {
    if (this.keys.has(key)) return false;
    this.keys.add(key);
    for (const oldest of this.keys) {
      if (this.keys.size <= this.max) break;
      this.keys.delete(oldest);
    }
    return true;
  }

  has(key: string): boolean {
    return this.keys.has(key);
  }

  clear(): void {
    this.keys.clear();
  }
}
