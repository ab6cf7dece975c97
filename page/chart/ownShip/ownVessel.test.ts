/*
 * Checks when OwnVessel.setVessel redraws and when it leaves the chart as it is. Each case sets a
 * first state, applies a small change and compares the answer of the second call. The view decides
 * whether the boat or her course line is in sight, and the speed how much turning is put down to
 * swinging.
 */
import { expect, test } from "vitest";
import type { ChartHost } from "../map/chartHost.ts";
import { OwnVessel } from "./ownVessel.ts";

const AT = { lat: 46.83, lon: -29.99 };
const atAnchor = { ...AT, cogDeg: null, headingDeg: 40, awaDeg: 5, sogMps: 0.1 };
const sailing = { ...AT, cogDeg: 41, headingDeg: 40, awaDeg: 35, sogMps: 3 };

/**
 * The boat at -29.99 lies inside `around` but east of `west`, which ends at -30.01.
 */
const VIEW = { around: [-30, 46.82, -29.98, 46.84], west: [-30.03, 46.82, -30.01, 46.84] } as const;

function vesselIn(view: keyof typeof VIEW) {
  const map = {
    ...{ on() {}, getZoom: () => 15, getLayer() {}, hasImage: () => true, updateImage() {}, addImage() {} },
    transform: { width: 740, height: 360 },
  };
  // At one metre per pixel, 2e-5 degrees of latitude is about 2.2 pixels.
  const host = { map, viewBbox: () => VIEW[view], metresPerPx: () => 1, put() {} };
  const vessel = new OwnVessel();
  Object.assign(vessel, { host: host as unknown as ChartHost });
  return vessel;
}

test.each<[string, keyof typeof VIEW, typeof atAnchor | typeof sailing, object, boolean]>([
  ["swings within two degrees", "around", atAnchor, { headingDeg: 41.5, awaDeg: 3.5, sogMps: 0.15 }, false],
  ["swings farther", "around", atAnchor, { headingDeg: 43 }, true],
  ["moves by more than a pixel", "around", atAnchor, { lat: AT.lat + 2e-5 }, true],
  ["swings out of view", "west", atAnchor, { headingDeg: 90, cogDeg: 80, lat: AT.lat + 2e-4 }, false],
  ["steers a degree more at sea", "around", sailing, { cogDeg: 42 }, true],
  ["sails out of view, her course across it", "west", { ...sailing, cogDeg: 270 }, { cogDeg: 271 }, true],
  ["sails out of view and away from it", "west", sailing, { cogDeg: 42 }, false],
])("a boat that %s", (_, view, before, change, isDrawn) => {
  const vessel = vesselIn(view);
  vessel.setVessel(before);
  // The first call has nothing to compare with and draws; the answer that counts is this second
  // one.
  expect(vessel.setVessel({ ...before, ...change })).toBe(isDrawn);
});
