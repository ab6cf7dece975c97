// The boat's true heading, out of the best fresh compass.
import { type LatLon, wrap360 } from "../geo.ts";
import { dropOldest } from "../keepRecent.ts";
import { quantile } from "../numbers.ts";
import { magneticDeclination } from "../position/magnetic/wmm.ts";
import { clockSetBack } from "../time/clockSetBack.ts";
import { observationDelta, observedMs, type Stamp } from "../time/freshness.ts";
import { type HeadingReading, readingKey } from "./reading.ts";

const STALE_MIN_MS = 2000;
/** A reading stands for this many of its source's usual intervals. */
const STALE_INTERVALS = 3;
const GAPS_KEPT = 9;
/** Source names come from outside: beyond these the one silent longest goes. */
const SOURCES_MAX = 32;

/** Degrees true; null for a magnetic heading without a position, or where and when the magnetic model says nothing. */
export function trueHeading(reading: HeadingReading, at: LatLon | null | undefined, date: Date): number | null {
  if (reading.trueDeg !== undefined) return reading.trueDeg;
  if (reading.magneticDeg === undefined || !at) return null;
  const declination = magneticDeclination(at.lat, at.lon, date);
  return declination.ok ? wrap360(reading.magneticDeg + declination.deg) : null;
}

/** 3: a true heading; 2: made true by the sensor's own variation; 1: magnetic only. */
export function headingRank(reading: HeadingReading): 1 | 2 | 3 {
  if (reading.source === "HDT") return 3;
  return reading.source === "HDG" && reading.variationDeg !== undefined ? 2 : 1;
}

/** How often one source sends, and so how long its readings stand. */
export class HeadingCadence {
  private lastMs: number | null = null;
  private readonly gaps: number[] = [];

  note(timeMs: number | undefined): void {
    if (timeMs === undefined || (this.lastMs !== null && timeMs <= this.lastMs)) return;
    if (this.lastMs !== null) {
      this.gaps.push(timeMs - this.lastMs);
      if (this.gaps.length > GAPS_KEPT) this.gaps.shift();
    }
    this.lastMs = timeMs;
  }

  staleMs(): number {
    return Math.max(STALE_MIN_MS, STALE_INTERVALS * quantile(this.gaps, 0.5));
  }

  /** A reading a little newer than the moment is fresh too: a fast compass often comes just after the fix. */
  fresh(reading: HeadingReading | null | undefined, when: Stamp): boolean {
    if (!reading) return false;
    const ageMs = observationDelta(when, reading);
    return ageMs <= this.staleMs() && !clockSetBack(0, ageMs);
  }
}

interface HeadingSource {
  readonly cadence: HeadingCadence;
  last: HeadingReading;
}

/** Every compass aboard. It stays with the one it chose while no better one is fresh. */
export class HeadingSources {
  private readonly sources = new Map<string, HeadingSource>();
  private chosen: string | null = null;

  note(reading: HeadingReading | null | undefined): void {
    if (!reading) return;
    const key = readingKey(reading);
    const time = observedMs(reading);
    let source = this.sources.get(key);
    if (!source || clockSetBack(observedMs(source.last), time)) {
      source = { cadence: new HeadingCadence(), last: reading };
      this.sources.set(key, source);
      if (this.sources.size > SOURCES_MAX) dropOldest(this.sources, ({ last }) => observedMs(last));
    }
    if (time < observedMs(source.last)) return;
    source.last = reading;
    source.cadence.note(time);
  }

  /** The true heading to draw the boat with at a fix, or null when no compass gives one. */
  heading(at: LatLon | null | undefined, when: Stamp): number | null {
    const date = new Date(observedMs(when));
    let held: { readonly deg: number; readonly rank: number } | null = null;
    let best: { readonly key: string; readonly deg: number; readonly rank: number } | null = null;
    for (const [key, { cadence, last }] of this.sources) {
      const deg = cadence.fresh(last, when) ? trueHeading(last, at, date) : null;
      if (deg === null) continue;
      const rank = headingRank(last);
      if (key === this.chosen) held = { deg, rank };
      if (best === null || rank > best.rank) best = { key, deg, rank };
    }
    if (best === null) return null;
    if (held !== null && held.rank >= best.rank) return held.deg;
    this.chosen = best.key;
    return best.deg;
  }
}
