// When something that the chart shows changes by its age alone: until then the page may sleep.
import { FRESHNESS_MS } from "../../../src/time/freshness.ts";
import type { BoatSource } from "../../model/position/boatSource.ts";
import type { PagePositions } from "../../model/position/pagePositions.ts";
import { crewFixes } from "../../model/position/sourceChoices.ts";
import { nextAgeText } from "./crewPlaces.ts";

const KINDS = ["position", "heading", "attitude", "motion", "apparentWind"] as const;

/** Wall milliseconds; infinity: never. */
export function nextRedrawAt(
  positions: PagePositions,
  source: BoatSource,
  others: readonly number[],
  now: number,
): number {
  const instruments = positions.state()?.instruments ?? {};
  const own = positions.own();
  // Each is the first millisecond past a reading's limit: one taken at 1000 with a limit of 5000
  // gives 6001. A missing reading gives NaN.
  const stale = [
    ...KINDS.map((kind) => (instruments[kind]?.time ?? Number.NaN) + FRESHNESS_MS[kind] + 1),
    (own?.time ?? Number.NaN) + FRESHNESS_MS.position + 1,
  ];
  const ages = crewFixes(positions, now).map(({ ageMs }) => nextAgeText(ageMs, now));
  const motions = [source.motion.filter, positions.ownFilter].map(({ motionUntil }) => motionUntil ?? Number.NaN);
  // NaN is not greater than `now`, so what is missing falls out here together with what has
  // already passed. A past time left in would be the minimum and hide the next real change.
  const times = [...stale, ...ages, ...motions, ...others].filter((time) => time > now);
  // With no times left the answer is infinity.
  return Math.min(...times, Number.POSITIVE_INFINITY);
}
