// Whether this device has a GPS of its own: many a desktop has none, and tells so only by its silence.

/** A GPS that is only starting gets so long for its first position. */
const STARTS_MS = 45_000;
/** One that worked is given up after this long. */
export const LOST_MS = 120_000;

export class GpsAvailability {
  private readonly startedAt: number;
  private lastAt: number | null = null;
  private refused = false;

  constructor(now = Date.now()) {
    this.startedAt = now;
  }

  heard(now: number): void {
    this.lastAt = now;
    this.refused = false;
  }

  /** The browser has none, or the user does not let the page use it. */
  refuse(): void {
    this.refused = true;
  }

  /** Until the next position. */
  get isRefused(): boolean {
    return this.refused;
  }

  hasNone(now: number): boolean {
    if (this.refused) return true;
    return this.lastAt === null ? now - this.startedAt > STARTS_MS : now - this.lastAt > LOST_MS;
  }
}
