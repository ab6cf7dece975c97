/*
 * Checks what DepthAtSpot remembers of a spot and when it replaces it. Each test builds its own
 * object from fake parts: the picture's sample can be swapped between calls, and the surface
 * callbacks are collected, so the test decides when each answer arrives. Calling at is what starts
 * the following and the reading of the official chart, so the order of calls matters.
 */
import { expect, test } from "vitest";
import type { LowConfidenceAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import type { OfficialSpot } from "../../../src/data/charts/officialSpot.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import type { TideModel } from "../../../src/tide/tideModel.ts";
import type { FieldDepth } from "../depth/depthLayer.ts";
import { DepthAtSpot, type DepthAtSpotParts } from "./depthAtSpot.ts";

const HERE = { lon: 0.5, lat: 0.5 };
const THERE = { lon: 0.6, lat: 0.5 };
const style = { night: false, cover: "chart", shiftM: 0, shallowM: 5, draftM: 2 } as const;
const region = { id: "bay", name: "Bay", soundingDatum: "LAT", archive: "bay.pmtiles", bounds: [0, 0, 1, 1] } as const;
const official: OfficialSpot = {
  ...{ region, cell: "A1", cellInfo: null, what: { kind: "area", d1: 2, d2: null }, catzoc: 2 },
  ...{ surveyYears: null, otherDatum: null, nonTidal: null },
};
/** Water that stands 1 m above its datum. */
const STILL: TideModel = { kind: "harmonic", cons: [], z0: 1, datum: "LAT", origin: null, obtainedAt: null };

function made(change: Partial<DepthAtSpotParts> = {}) {
  const surfaces: ((answer: LowConfidenceAnswer) => void)[] = [];
  // The sample was painted with no shift, and the tide stands at its mean, so 520 cm is told as
  // 5.2 m.
  const told = { changes: 0, sample: { cm: 520, style, pending: 0 } as FieldDepth | null };
  const depth = new DepthAtSpot({
    probes: { askSurface: (_, __, hear) => void surfaces.push(hear), dropSurface: () => {} },
    // Read at each call, so that setting told.sample to null acts like moving the chart off the
    // spot.
    depthAt: () => told.sample,
    tide: { at: () => ({ state: "known", model: STILL }), release: () => {} },
    shownMs: () => 0,
    params: () => DEFAULT_PARAMS,
    officialAreas: () => [],
    readOfficial: async () => null,
    isUncharted: () => false,
    changed: () => {
      told.changes += 1;
    },
    ...change,
  });
  return { depth, told, surfaces };
}

test("a depth stays when the chart is moved away from the spot, and an answer for an older spot changes nothing", () => {
  const { depth, told, surfaces } = made();
  expect(depth.at(HERE)).toMatchObject({ kind: "depth", depthM: 5.2 });
  told.sample = null;
  expect(depth.at(HERE)).toMatchObject({ kind: "depth", depthM: 5.2 });
  // A new spot inherits nothing from the last one: without a sample its depth is still unknown.
  expect(depth.at(THERE)).toBeNull();
  // The first callback belongs to HERE, which is no longer followed, so its answer is dropped; the
  // second belongs to THERE and counts.
  surfaces[0]?.({ type: "lowconf-at", id: 1 });
  expect(told.changes).toBe(0);
  surfaces[1]?.({ type: "lowconf-at", id: 2 });
  expect(told.changes).toBe(1);
});

test("where an official chart lies its words follow the picture's depth, and one that cannot be read hides no depth", async () => {
  const answers: (OfficialSpot | "failed")[] = ["failed", official];
  const officialAreas = () => [{ bounds: [0, 0, 1, 1] as const }];
  const { depth, surfaces } = made({ officialAreas, readOfficial: async () => answers.shift() ?? null });
  // A timer runs after the promise callbacks already waiting, so the chart's answer is stored by
  // then.
  const settled = () => new Promise((resolve) => setTimeout(resolve, 0));
  expect(depth.at(HERE)).toMatchObject({ kind: "depth", depthM: 5.2 });
  await settled();
  expect(depth.at(HERE)).toMatchObject({ kind: "depth", depthM: 5.2 });
  // Depths were read anew: the chart is tried again.
  depth.depthsChanged();
  // depthsChanged only marks the failed chart as unread; this call starts the second reading.
  depth.at(HERE);
  await settled();
  // The picture's surface is 4.2 m above datum, and the tide of 1 m brings it back to 5.2, within
  // the charted range that starts at 3 m with the tide.
  expect(depth.at(HERE)).toMatchObject({ kind: "charted", levelM: 1, shownM: expect.closeTo(5.2) });
  // The answer of the probe takes the place of the picture's surface: 6 m and 1 m of tide make 7.
  surfaces.at(-1)?.({ type: "lowconf-at", id: 3, surface: { depthCD: 6, z0: 1 } });
  expect(depth.at(HERE)).toMatchObject({ shownM: 7 });
});
