// What the boat's instruments read in one minute, condensed into the row that her friends see.
import { circularMeanDeg, wrap360, wrapLon } from "../geo.ts";
import { trueHeading } from "../nmea/heading.ts";
import type { InstrumentSnapshot } from "../nmea/reading.ts";
import { isFiniteNumber, median } from "../numbers.ts";
import { FRESHNESS_MS, observationFresh } from "../time/freshness.ts";
import { besideLon } from "../track/thinTrail.ts";
import { type TrueWindHeadingPairing, trueWindOf } from "../wind/trueWindNow.ts";
import { type DepthReference, SAMPLE_COLUMNS, SAMPLE_NUMBERS, type SampleNumber } from "./boatSample.ts";

/**
 * One minute in ms.
 */
export const BUCKET_MS = 60_000;

type Field = SampleNumber | "lat" | "lon";

/**
 * These are averaged round the circle: 350° and 10° give north, where a median would give 180°.
 * Heel is not among them, because `wrap360` would turn -5 into 355.
 */
const ANGLES: ReadonlySet<Field> = new Set([
  ...(["headingTrueDeg", "cogTrueDeg", "apparentWindAngleDeg", "trueWindAngleDeg", "trueWindDirectionDeg"] as const),
]);

/** As the backend takes it, under the names of `SAMPLE_COLUMNS`. */
export interface InstrumentSampleRow extends Readonly<Record<string, string | number | boolean | null>> {
  readonly vessel_id: string;
  readonly sample_at: string;
}

/**
 * Gathers the readings of one minute and condenses them on demand. `add` may be called any number
 * of times, and `row` reads without emptying, so each minute needs a new bucket. Nothing compares
 * `now` with `start`: the caller has to choose the right bucket.
 */
export class SampleBucket {
  readonly vesselId: string;
  /** Wall ms, a whole minute. */
  readonly start: number;
  /**
   * A field gets a list only with its first value, so no list here is ever empty.
   */
  private readonly values = new Map<Field, number[]>();
  private readonly references: DepthReference[] = [];
  private hasNoBottom = false;

  constructor(vesselId: string, start: number) {
    this.vesselId = vesselId;
    this.start = start;
  }

  /** Takes what is fresh. */
  add(instruments: InstrumentSnapshot, now: number, pairing: TrueWindHeadingPairing): void {
    // A reading that is too old counts as absent, so that it does not go on filling later minutes.
    const fresh = <Key extends keyof InstrumentSnapshot & keyof typeof FRESHNESS_MS>(key: Key) => {
      const reading = instruments[key];
      return observationFresh(reading, now, FRESHNESS_MS[key]) ? reading : undefined;
    };
    const position = fresh("position");
    const heading = fresh("heading");
    const motion = fresh("motion");
    const apparent = fresh("apparentWind");
    const angle = fresh("trueWindAngle");
    const wind = trueWindOf(instruments, now, pairing);
    const depth = fresh("depth");
    // The heading is turned into a true one for the time at which it was read, not for `now`. It
    // uses the snapshot's position even when that is too old to be recorded itself.
    const headingDeg = heading && trueHeading(heading, instruments.position, new Date(heading.time));
    // The type asks for every field by name, so a new `SampleNumber` does not compile until it is
    // read here.
    const read: { readonly [Name in Field]: number | null | undefined } = {
      lon: position && wrapLon(position.lon),
      lat: position?.lat,
      headingTrueDeg: headingDeg,
      cogTrueDeg: motion?.cogTrueDeg,
      sogMps: motion?.sogMps,
      apparentWindAngleDeg: apparent?.angleDeg,
      apparentWindSpeedKt: apparent?.speedKt,
      trueWindAngleDeg: angle?.angleDeg,
      trueWindAngleSpeedKt: angle?.speedKt,
      trueWindDirectionDeg: wind?.fromDeg,
      trueWindDirectionSpeedKt: wind?.fromDeg === undefined ? null : wind.speedKt,
      depthBelowTransducerM: depth?.depthBelowTransducerM,
      depthOffsetM: depth?.offsetM,
      waterTemperatureC: fresh("waterTemperature")?.celsius,
      pressureHpa: fresh("pressure")?.hpa,
      heelDeg: fresh("attitude")?.heelDeg,
    };
    // Null and undefined are passed over, and so is NaN. A reading that is still fresh at the next
    // call is put in again, so it weighs by how long it stood.
    for (const [name, value] of Object.entries(read) as [Field, number | null | undefined][]) {
      if (isFiniteNumber(value)) this.put(name, ANGLES.has(name) ? wrap360(value) : value);
    }
    if (depth?.reference) this.references.push(depth.reference);
    // One such reading marks the whole minute; later depths do not take it back.
    if (depth?.noBottom) this.hasNoBottom = true;
  }

  /** Null when nothing was read. */
  row(): InstrumentSampleRow | null {
    // A depth reference or a missing bottom is enough for a row, even with no number at all.
    if (this.values.size === 0 && this.references.length === 0 && !this.hasNoBottom) return null;
    // Each column is there in every row, with null for a field that was not read.
    const columns = SAMPLE_NUMBERS.map((name) => [SAMPLE_COLUMNS[name], this.condensed(name)]);
    return {
      vessel_id: this.vesselId,
      sample_at: new Date(this.start).toISOString(),
      lon: this.longitude(),
      lat: this.condensed("lat"),
      ...Object.fromEntries(columns),
      depth_no_bottom: this.hasNoBottom,
      depth_reference: mostOften(this.references),
    };
  }

  private put(name: Field, value: number): void {
    const values = this.values.get(name);
    if (values) values.push(value);
    else this.values.set(name, [value]);
  }

  private condensed(name: Field): number | null {
    const values = this.values.get(name);
    if (!values) return null;
    // The median keeps one wild value out: 5, 5 and 90 give 5. Angles that yield no mean give
    // null.
    return ANGLES.has(name) ? (circularMeanDeg(values) ?? null) : median(values);
  }

  /** A boat on the 180° line is not on the other side of the world. */
  private longitude(): number | null {
    // All are laid beside the first before the median is taken: 179.9 and -179.9 become 179.9 and
    // 180.1. Left as they are, their middle would be 0. `wrapLon` then brings the result back into
    // range.
    const lons = this.values.get("lon");
    const first = lons?.[0];
    return lons && first !== undefined ? wrapLon(median(lons.map((lon) => besideLon(lon, first)))) : null;
  }
}

function mostOften(references: readonly DepthReference[]): DepthReference | null {
  const times = (one: DepthReference) => references.filter((other) => other === one).length;
  // Sorts a copy, and the sort is stable, so with equal counts the reference that was read first
  // wins. An empty list gives null.
  return references.toSorted((a, b) => times(b) - times(a))[0] ?? null;
}
