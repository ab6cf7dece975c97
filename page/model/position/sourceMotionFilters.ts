// A velocity filter for each position source: a source counts only once its motion is known.
import type { ClockReading } from "../../../src/nmea/reading.ts";
import { CourseFilter } from "../../../src/position/courseFilter.ts";
import { COG_GAP_S } from "../../../src/position/velocityFilter.ts";
import { FRESHNESS_MS, observationAge, observationFresh } from "../../../src/time/freshness.ts";
import type { PositionRef } from "./fixCandidates.ts";

interface SourceMotion {
  readonly filter: CourseFilter;
  /** When the last fix fed to it was observed. */
  fedTime: number;
  ref: PositionRef;
}

export class SourceMotionFilters {
  /** Of the source last taken as the boat's. */
  filter = new CourseFilter();
  reference: PositionRef | null = null;
  private readonly sources = new Map<string, SourceMotion>();

  /** Whether the source's motion is known now. Asking feeds its filter. */
  ready(ref: PositionRef, now: number, ownFilter: CourseFilter, clock?: ClockReading | null): boolean {
    const filter = this.prepare(ref, now, ownFilter, clock);
    const age = observationAge(ref, clock && ref.observedAt !== undefined ? clock : now);
    return filter !== null && age !== undefined && filter.motion(false, ref.time + age) !== null;
  }

  /** Takes the source as the boat's. Answers its filter; nothing while it has no speed. */
  step(ref: PositionRef, now: number, ownFilter: CourseFilter, clock?: ClockReading | null): CourseFilter | null {
    for (const [id, source] of this.sources) {
      if (id !== ref.id && !observationFresh(source.ref, now, COG_GAP_S * 1000, clock)) this.sources.delete(id);
    }
    const filter = this.prepare(ref, now, ownFilter, clock);
    this.reference = filter && ref;
    if (filter) this.filter = filter;
    return filter;
  }

  reset(): void {
    this.filter = new CourseFilter();
    this.reference = null;
    this.sources.clear();
  }

  private prepare(
    ref: PositionRef,
    now: number,
    ownFilter: CourseFilter,
    clock?: ClockReading | null,
  ): CourseFilter | null {
    if (!observationFresh(ref, now, FRESHNESS_MS.position, clock)) return null;
    if (ref.id === "self") return ownFilter;
    const source = this.sources.get(ref.id) ?? { filter: new CourseFilter(), fedTime: 0, ref };
    this.sources.set(ref.id, source);
    source.ref = ref;
    if (ref.speed === null) return null;
    const time = ref.observedAt ?? ref.time;
    if (time < source.fedTime - FRESHNESS_MS.position) {
      // A clock was set back: what was fed lies in a future that will not come for long.
      source.fedTime = 0;
      source.filter.reset();
    }
    if (time > source.fedTime) {
      source.fedTime = time;
      source.filter.update({ ...ref, time }, ref.time);
    }
    return source.filter;
  }
}
