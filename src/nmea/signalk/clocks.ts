// How far the stamps of a server's sources are off this device's clock.
import { dropOldest } from "../../keepRecent.ts";
import { SIGNALK_FIELD_STALE_MS } from "./values.ts";

/** How long a steady run of low samples must last before a source's offset drops to it. */
const RESET_MS = 10_000;
/** How far the samples of a steady run lie apart at most. */
const STEADY_MS = 2000;
/** A source counts towards the offset shown for this long after its last sample. */
const HEARD_MS = 60_000;
const SEEN_MAX = 16_384;
/** Names come from the server: so many sources are learned, and longer field names are none. */
const SOURCES_MAX = 1024;
const FIELD_MAX_LENGTH = 512;

export interface SourceClock {
  /** Positive when the source's stamps run ahead of this device. */
  offset: number;
  heard: number;
  /** The run of samples that lie below the offset: its start, or -1 without one, and its range. */
  lowSince: number;
  lowMax: number;
  lowMin: number;
}

export class SignalKClocks {
  #hello: number | undefined;
  readonly sources = new Map<string, SourceClock>();
  /** The last stamp of each field of each source. */
  readonly seen = new Map<string, number>();

  /** The server's own clock, as its first message tells it. */
  greet(stamp: number, receivedAt: number): void {
    this.#hello = stamp - receivedAt;
  }

  /** A field's stamp. Only one that has moved tells the clock: the first may be of a value that the server held for hours. */
  note(source: string, field: string, stamp: number, receivedAt: number): void {
    const key = `${source}|${field}`;
    if (key.length > FIELD_MAX_LENGTH) return;
    const last = this.seen.get(key);
    if (last === stamp) return;
    if (this.seen.size >= SEEN_MAX) this.seen.clear();
    this.seen.set(key, stamp);
    if (last !== undefined) this.sample(source, stamp - receivedAt, receivedAt);
  }

  /**
   * The offset follows the samples of least delay. One far below it may only be late; when a steady run of them lasts,
   * the source's clock was set back.
   */
  sample(source: string, sample: number, time: number): void {
    const clock = this.sources.get(source);
    if (!clock) {
      if (this.sources.size >= SOURCES_MAX) dropOldest(this.sources, ({ heard }) => heard);
      this.sources.set(source, { offset: sample, heard: time, lowSince: -1, lowMax: 0, lowMin: 0 });
      return;
    }
    clock.heard = time;
    if (sample >= clock.offset - SIGNALK_FIELD_STALE_MS) {
      clock.offset = Math.max(clock.offset, sample);
      clock.lowSince = -1;
      return;
    }
    const low = { max: Math.max(clock.lowMax, sample), min: Math.min(clock.lowMin, sample) };
    if (clock.lowSince < 0 || low.max - low.min > STEADY_MS) {
      clock.lowSince = time;
      clock.lowMax = sample;
      clock.lowMin = sample;
      return;
    }
    clock.lowMax = low.max;
    clock.lowMin = low.min;
    if (time - clock.lowSince >= RESET_MS) {
      clock.offset = low.max;
      clock.lowSince = -1;
    }
  }

  /** This device's clock was set on by so much. */
  deviceClockSet(byMs: number): void {
    if (this.#hello !== undefined) this.#hello -= byMs;
    for (const clock of this.sources.values()) {
      clock.offset -= byMs;
      clock.heard += byMs;
      clock.lowSince = -1;
    }
  }

  /** A source's stamp on this device's clock. */
  local(source: string, stamp: number): number {
    return stamp - (this.sources.get(source)?.offset ?? this.#hello ?? 0);
  }

  /** The largest offset among the sources heard of late, else the server's own; null while nothing is known. */
  offMs(now: number): number | null {
    let largest: number | undefined;
    for (const { offset, heard } of this.sources.values()) {
      if (now - heard > HEARD_MS) continue;
      if (largest === undefined || Math.abs(offset) > Math.abs(largest)) largest = offset;
    }
    return largest ?? this.#hello ?? null;
  }
}
