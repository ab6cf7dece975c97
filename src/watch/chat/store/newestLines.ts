// The newest line of each thread: what is written follows it, and by a crew's another device knows what this one lacks.
import type { ChatEntry } from "./chatEntry.ts";

/** A line dated further ahead was written by a wrong clock: it would say that this device lacks nothing. */
const AHEAD_MS = 3_600_000;

export interface LinePlace {
  readonly s: number;
  readonly i: string;
}

export const NO_LINE: LinePlace = { s: 0, i: "" };

export const isAfter = (a: LinePlace, b: LinePlace): boolean => a.s > b.s || (a.s === b.s && a.i > b.i);

export class NewestLines {
  private nowMs = 0;
  /** Of the lines whose time has come. */
  private readonly newest = new Map<string, LinePlace>();
  /** The others, by thread and id: the server may still correct their dates. */
  private readonly ahead = new Map<string, Map<string, number>>();

  /** `nowMs`: wall time. */
  constructor(nowMs: number) {
    this.nowMs = nowMs;
  }

  /** A new line, or one with another date. */
  note({ h, s, i }: ChatEntry): void {
    const ahead = this.ahead.get(h);
    if (s > this.nowMs) {
      if (ahead) ahead.set(i, s);
      else this.ahead.set(h, new Map([[i, s]]));
      return;
    }
    ahead?.delete(i);
    if (isAfter({ s, i }, this.newest.get(h) ?? NO_LINE)) this.newest.set(h, { s, i });
  }

  forget({ h, i }: ChatEntry): void {
    this.ahead.get(h)?.delete(i);
  }

  /** None that is dated further ahead than `aheadMs`. */
  of(thread: string, nowMs: number, aheadMs = AHEAD_MS): LinePlace {
    this.nowMs = nowMs;
    let next = NO_LINE;
    for (const [i, s] of this.ahead.get(thread) ?? []) {
      if (s <= nowMs) this.note({ h: thread, s, i });
      else if (s <= nowMs + aheadMs && isAfter({ s, i }, next)) next = { s, i };
    }
    const newest = this.newest.get(thread) ?? NO_LINE;
    return isAfter(next, newest) ? next : newest;
  }
}
