// Rows of the alarm and event log, and how they are read page by page, the newest first.
import type { JsonRecord } from "../../src/json.ts";

export interface AlarmLogEvent {
  readonly t: number;
  readonly kind: string;
  readonly source: string;
  readonly data: JsonRecord;
}

export interface LogWindow {
  readonly sinceTime?: number;
  readonly beforeTime?: number;
  /** Rows at exactly `beforeTime` that earlier pages had. */
  readonly beforeTimeSkip?: number;
  readonly limit?: number;
  readonly maxBytes?: number;
  /** Where the host's files go on, as the page before said. */
  readonly nextAt?: string;
}

export interface LogPage {
  readonly entries: readonly AlarmLogEvent[];
  readonly hasMore: boolean;
  readonly bytes: number;
  readonly nextBeforeTime?: number;
  readonly nextBeforeTimeSkip?: number;
  readonly nextAt?: string;
}

/** Where the next page begins; nothing behind the last one. */
export function whatFollows(page: LogPage): Partial<LogWindow> | undefined {
  const { hasMore, entries, nextBeforeTime, nextBeforeTimeSkip, nextAt } = page;
  if (!hasMore || entries.length === 0 || nextBeforeTime === undefined) return undefined;
  return {
    beforeTime: nextBeforeTime,
    ...(nextBeforeTimeSkip !== undefined && { beforeTimeSkip: nextBeforeTimeSkip }),
    ...(nextAt !== undefined && { nextAt }),
  };
}

const PAGE_ENTRIES = 2000;
const PAGE_BYTES = 2 * 2 ** 20;

export interface FullWindow {
  readonly since: number;
  readonly before: number;
  readonly skip: number;
  readonly limit: number;
  readonly maxBytes: number;
}

export function fullWindow({ sinceTime, beforeTime, beforeTimeSkip, limit, maxBytes }: LogWindow): FullWindow {
  return {
    since: sinceTime ?? Number.NEGATIVE_INFINITY,
    before: beforeTime ?? Number.POSITIVE_INFINITY,
    skip: beforeTimeSkip ?? 0,
    limit: limit ?? PAGE_ENTRIES,
    maxBytes: maxBytes ?? PAGE_BYTES,
  };
}

/** Takes rows, the newest first, until the page is full. */
export class PageCollector {
  readonly #window: FullWindow;
  readonly #entries: AlarmLogEvent[] = [];
  #skipped = 0;
  #bytes = 0;
  #hasMore = false;

  /** `isPastSkip`: the reader goes on where the page before stopped, behind the rows to skip. */
  constructor(window: FullWindow, isPastSkip = false) {
    this.#window = window;
    this.#skipped = isPastSkip ? window.skip : 0;
  }

  /** Answers whether the next row may come. */
  take(entry: AlarmLogEvent): boolean {
    const { since, before, skip, limit, maxBytes } = this.#window;
    if (entry.t < since || entry.t > before) return true;
    if (entry.t === before && this.#skipped < skip) {
      this.#skipped += 1;
      return true;
    }
    const bytes = JSON.stringify(entry).length;
    // A row too large for any page still comes, alone: pages must get on.
    const isFull = this.#entries.length >= limit || this.#bytes + bytes > maxBytes;
    if (isFull && this.#entries.length > 0) {
      this.#hasMore = true;
      return false;
    }
    this.#entries.push(entry);
    this.#bytes += bytes;
    return true;
  }

  page(): LogPage {
    const entries = this.#entries;
    const oldest = entries.at(-1)?.t;
    const { before, skip } = this.#window;
    const atOldest = entries.filter(({ t }) => t === oldest).length + (oldest === before ? skip : 0);
    return {
      entries,
      hasMore: this.#hasMore,
      bytes: this.#bytes,
      ...(oldest !== undefined && { nextBeforeTime: oldest, nextBeforeTimeSkip: atOldest }),
    };
  }
}

/** Where the rows are. */
export interface AlarmLogRows {
  add(event: AlarmLogEvent): Promise<void>;
  page(window: LogWindow): Promise<LogPage>;
  /** Lets go of rows older than this. */
  prune(before: number): Promise<void>;
}
