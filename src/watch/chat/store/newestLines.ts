// The newest line of each crew, by which another device knows what this one lacks.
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
  private readonly newest = new Map<string, LinePlace>();
  /** Lines of the future, by thread and id. */
  private readonly ahead = new Map<string, Map<string, number>>();

  /** `nowMs`: wall time. */
  constructor(nowMs: number) {
    this.nowMs = nowMs;
  }

  /** A new line, or one with another date. */
  note({ h, s, i }: ChatEntry): void {
    const ahead = this.ahead.get(h);
    if (s > this.nowMs + AHEAD_MS) {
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

  of(thread: string, nowMs: number): LinePlace {
    this.nowMs = nowMs;
    for (const [i, s] of this.ahead.get(thread) ?? []) {
      if (s <= nowMs + AHEAD_MS) this.note({ h: thread, s, i });
    }
    return this.newest.get(thread) ?? NO_LINE;
  }
}
