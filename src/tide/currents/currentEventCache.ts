// What the currents of stations do at any time, with their events kept day by day.
import { predictLevel } from "../harmonic/prediction.ts";
import { type CurrentEvent, currentEvents, subordinateEvents } from "./currentEvents.ts";
import type { CurrentStation, HarmonicStation } from "./currentStations.ts";

const HOUR_MS = 3_600_000;
const BUCKET_MS = 24 * HOUR_MS;
/** On both sides: a station may be nearly nine hours behind the one that it is predicted by. */
const MARGIN_MS = 12 * HOUR_MS;
const MAX_ENTRIES = 2000;

export class CurrentEventCache {
  private readonly entries = new Map<string, readonly CurrentEvent[]>();
  /** Held weakly: a list of stations that was replaced is freed. */
  private readonly numbers = new WeakMap<HarmonicStation, number>();
  private count = 0;

  /** The events of the day of a time, and of half a day before and after it. */
  of(station: HarmonicStation, at: number): readonly CurrentEvent[] {
    const bucket = Math.floor(at / BUCKET_MS);
    const key = `${this.numberOf(station)} ${bucket}`;
    const held = this.entries.get(key);
    if (held) return held;
    const from = bucket * BUCKET_MS - MARGIN_MS;
    const events = currentEvents(station.cons, station.mean, from, from + BUCKET_MS + 2 * MARGIN_MS);
    if (this.entries.size >= MAX_ENTRIES) this.entries.clear();
    this.entries.set(key, events);
    return events;
  }

  stationEvents(station: CurrentStation, at: number): readonly CurrentEvent[] {
    return station.kind === "harmonic" ? this.of(station, at) : subordinateEvents(station, this.of(station.ref, at));
  }

  /** In time order. Neighbouring days share events: of two at one time one is kept. */
  window(station: CurrentStation, from: number, to: number): readonly CurrentEvent[] {
    const found = new Map<number, CurrentEvent>();
    for (let at = from; ; at = Math.min(at + BUCKET_MS, to)) {
      for (const event of this.stationEvents(station, at)) {
        if (event.t >= from && event.t <= to) found.set(event.t, event);
      }
      if (at >= to) break;
    }
    return [...found.values()].sort((a, b) => a.t - b.t);
  }

  /** The speeds at each step, both ends included. */
  curve(station: CurrentStation, from: number, to: number, stepMs: number): readonly number[] {
    const times = Array.from({ length: Math.floor((to - from) / stepMs) + 1 }, (_, i) => from + i * stepMs);
    if (station.kind === "harmonic") return times.map((at) => harmonicSpeed(station, at));
    const events = this.window(station, from - MARGIN_MS, to + MARGIN_MS);
    return times.map((at) => speedBetween(events, at));
  }

  speed(station: CurrentStation, at: number): number {
    return station.kind === "harmonic" ? harmonicSpeed(station, at) : speedBetween(this.stationEvents(station, at), at);
  }

  private numberOf(station: HarmonicStation): number {
    const known = this.numbers.get(station);
    if (known !== undefined) return known;
    this.numbers.set(station, this.count);
    this.count += 1;
    return this.count - 1;
  }
}

const harmonicSpeed = ({ cons, mean }: HarmonicStation, at: number): number => mean + predictLevel(cons, at);

/** Quarter waves between slacks and the strongest currents, half ones between two of those; 0 beyond the events. */
export function speedBetween(events: readonly CurrentEvent[], at: number): number {
  const next = events.findIndex(({ t }) => t >= at);
  const [before, after] = [events[next - 1], events[next]];
  if (after?.t === at) return after.kn;
  if (!before || !after) return 0;
  const part = (at - before.t) / (after.t - before.t);
  if (after.kind === "slack") return before.kn * Math.cos((part * Math.PI) / 2);
  if (before.kind === "slack") return after.kn * Math.sin((part * Math.PI) / 2);
  return before.kn + (after.kn - before.kn) * ((1 - Math.cos(part * Math.PI)) / 2);
}
