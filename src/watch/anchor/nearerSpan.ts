// Notices that a boat has lain nearer than some distance for a while: no single jump of the GPS brings her there.

export class NearerSpan {
  private readonly forMs: number;
  private sinceM: number | null = null;
  private farthestM = 0;

  constructor(forMs: number) {
    this.forMs = forMs;
  }

  /** Takes where she is judged now. Answers how far off she was at most, once it has lasted, and begins anew. */
  take(m: number, distanceM: number, limitM: number): number | null {
    if (distanceM >= limitM) {
      this.sinceM = null;
      return null;
    }
    this.farthestM = this.sinceM === null ? distanceM : Math.max(this.farthestM, distanceM);
    this.sinceM ??= m;
    if (m - this.sinceM < this.forMs) return null;
    this.sinceM = null;
    return this.farthestM;
  }
}
