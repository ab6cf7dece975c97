// A rocky coast: what a fix costs with 2,000 charted hazards about, beside measuring the distance to each of them.
import { bench, describe } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import type { ChartedHazard } from "../../data/features/chartedHazards.ts";
import { localDestination } from "../../geo.ts";
import { fromFix } from "../../hazards/hazardShape.ts";
import { HazardNoticeController } from "./hazardNoticeController.ts";

const HOME = { lat: 59.2, lon: 18.9 };
const BOAT = { draft: 1.8, alarmUkc: 0.5, groundAlarmSec: 5, tideNowM: null, tideDatum: null, halfBeamM: 1.9 };
/**
 * The fixed seed puts the hazards in the same places on each run, so timings can be compared.
 */
const random = new SeededRandom(1);

const hazards = Array.from({ length: 2000 }, (_, i): ChartedHazard => {
  const at = localDestination(HOME.lat, HOME.lon, random.between(20, 4000), random.between(0, 360));
  const rock = { id: `rock:${i}`, ...at, kind: "rock", cat: "awash", src: "official" };
  if (i >= 20) return rock;
  // Points go longitude first. The radius swings between 300 and 500 m, in about twenty waves
  // round the ring, since 5,000 / 40 makes 125 radians.
  const ring = Array.from({ length: 5000 }, (_, k) => {
    const edge = localDestination(at.lat, at.lon, 400 + 100 * Math.sin(k / 40), (k * 360) / 5000);
    return [edge.lon, edge.lat] as const;
  });
  return { ...rock, kind: "reef", geometry: { type: "Polygon", coordinates: [ring] } };
});

describe(`${hazards.length} hazards, 20 of them areas of 5,000 points`, () => {
  const fixes = Array.from({ length: 600 }, (_, second) => ({
    accuracy: 4,
    ...localDestination(HOME.lat, HOME.lon, second * 3, 30),
  }));
  const controller = new HazardNoticeController();
  const motion = { speedMps: 3, headingDeg: 30, anchored: false, underway: true };
  // Both benches count on in this one variable, so the second takes up the track where the first
  // stopped.
  let second = 0;
  let told = 0;

  bench("a fix of the hazard notices", () => {
    const fix = fixes[second % fixes.length];
    // The list stays the same object, so the controller splits it into parts once and later fixes
    // reuse that map.
    if (fix) told += controller.update(hazards, fix, BOAT, motion, second * 1000).length;
    second += 1;
    // Can come true only at the 600th fix: with no event by then, the bench would be timing a
    // controller that finds nothing to do.
    if (second === fixes.length && told === 0) throw new Error("nothing was told");
  });

  bench("the distance to each hazard, alone", () => {
    const fix = fixes[second++ % fixes.length];
    if (fix) for (const hazard of hazards) fromFix(fix, hazard);
  });
});
