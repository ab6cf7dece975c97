// How far the stamps of a server's sources are off this device's clock.
import { dropOldest } from "../../keepRecent.ts";
import { LeastLag } from "../../time/leastLag.ts";

/** A source counts towards the offset shown for this long after its last sample. */
const HEARD_MS = 60_000;
const SEEN_MAX = 16_384;
/** Names come from the server: so many sources are learned, and longer field names are none. */
const SOURCES_MAX = 1024;
const FIELD_MAX_LENGTH = 512;

interface SourceClock {
  readonly lag: LeastLag;
  heardMs: number;
}

export class SignalKClocks {
  #helloMs: number | undefined;
  readonly sources = new Map<string, SourceClock>();
  /** The last stamp of each field of each source. */
  readonly seen = new Map<string, number>();

  /** The server's own clock, as its first message tells it. */
  greet(stamp: number, receivedAt: number): void {
    this.#helloMs = stamp - receivedAt;
  }

  /**
   * The stamp of some fields. Only when one of them has moved does it tell the clock: a field's first stamp may be of a
   * value that the server held for hours.
   */
  note(source: string, fields: readonly string[], stamp: number, receivedAt: number): void {
    let isNew = false;
    for (const field of fields) {
      const key = `${source}|${field}`;
      const last = this.seen.get(key);
      if (last === stamp || key.length > FIELD_MAX_LENGTH) continue;
      if (this.seen.size >= SEEN_MAX) this.seen.clear();
      this.seen.set(key, stamp);
      if (last !== undefined) isNew = true;
    }
    if (!isNew) return;
    const clock = this.sources.get(source) ?? { lag: new LeastLag(), heardMs: receivedAt };
    clock.heardMs = receivedAt;
    clock.lag.note(receivedAt - stamp, receivedAt);
    this.sources.set(source, clock);
    if (this.sources.size > SOURCES_MAX) dropOldest(this.sources, ({ heardMs }) => heardMs);
  }

  /** The device slept or its clock was set. The next stamp of a field that is known already tells the clock anew. */
  forget(): void {
    this.#helloMs = undefined;
    this.sources.clear();
  }

  /** A source's stamp on this device's clock. */
  local(source: string, stamp: number): number {
    const clock = this.sources.get(source);
    return clock ? stamp + clock.lag.ms : stamp - (this.#helloMs ?? 0);
  }

  /** The largest offset among the sources heard of late, else the server's own; null while nothing is known. */
  offMs(now: number): number | null {
    let largest: number | undefined;
    for (const { lag, heardMs } of this.sources.values()) {
      if (now - heardMs > HEARD_MS) continue;
      if (largest === undefined || Math.abs(lag.ms) > Math.abs(largest)) largest = 0 - lag.ms;
    }
    return largest ?? this.#helloMs ?? null;
  }
}
