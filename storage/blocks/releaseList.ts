// A list of a data release that many ask for: read once, and while it cannot be had less and less often.
import { backoffMs, type RetryPace } from "../../src/backoff.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";

interface Asked<List> {
  readonly release: string;
  readonly list: Promise<List>;
  /** Until then nobody asks for it anew. */
  againAt: number;
}

/** Without a network nothing is asked of the server, and whoever watches the network finds out when it is back. */
const isOffline = (error: unknown): boolean => error instanceof FetchFailed && error.reason === "network";

export class ReleaseList<List> {
  private readonly pace: RetryPace;
  private readonly now: () => number;
  private asked: Asked<List> | undefined;
  /** In a row. */
  private failures = 0;

  constructor(pace: RetryPace, now = () => performance.now()) {
    this.pace = pace;
    this.now = now;
  }

  /** Shared by all who ask now: `read` goes on when one of them leaves. */
  async of(release: string, read: () => Promise<List>): Promise<List> {
    const { asked, pace } = this;
    if (asked && asked.release === release && this.now() < asked.againAt) return asked.list;
    const fresh: Asked<List> = { release, list: read(), againAt: Number.POSITIVE_INFINITY };
    this.asked = fresh;
    try {
      const list = await fresh.list;
      this.failures = 0;
      // A release without one may get one.
      if (list === undefined) fresh.againAt = this.now() + pace.capMs;
      return list;
    } catch (error) {
      this.failures += isOffline(error) ? 0 : 1;
      fresh.againAt = this.now() + (isOffline(error) ? 0 : backoffMs(this.failures, pace.firstMs, pace.capMs));
      throw error;
    }
  }
}
