import { expect, test } from "vitest";
import type { ChartHost } from "../map/chartHost.ts";
import { OwnVessel } from "./ownVessel.ts";

const AT = { lat: 46.83, lon: -29.99 };
const atAnchor = { ...AT, cogDeg: null, headingDeg: 40, awaDeg: 5, sogMps: 0.1 };
const sailing = { ...AT, cogDeg: 41, headingDeg: 40, awaDeg: 35, sogMps: 3 };

function vesselIn(isInView: boolean) {
  const map = {
    ...{ on() {}, getZoom: () => 15, getLayer() {}, hasImage: () => true, updateImage() {}, addImage() {} },
    transform: { width: 740, height: 360 },
  };
  const host = { map, inView: () => () => isInView, metresPerPx: () => 1, put() {} };
  const vessel = new OwnVessel();
  Object.assign(vessel, { host: host as unknown as ChartHost });
  return vessel;
}

test.each([
  ["swings within two degrees", true, atAnchor, { headingDeg: 41.5, awaDeg: 3.5, sogMps: 0.15 }, false],
  ["swings farther", true, atAnchor, { headingDeg: 43 }, true],
  ["moves by more than a pixel", true, atAnchor, { lat: AT.lat + 2e-5 }, true],
  ["swings out of view", false, atAnchor, { headingDeg: 90, cogDeg: 80, lat: AT.lat + 2e-4 }, false],
  ["steers a degree more at sea", true, sailing, { cogDeg: 42 }, true],
  ["sails out of view, her course across it", false, sailing, { cogDeg: 42 }, true],
])("a boat that %s", (_, isInView, before, change, isDrawn) => {
  const vessel = vesselIn(isInView);
  vessel.setVessel(before);
  expect(vessel.setVessel({ ...before, ...change })).toBe(isDrawn);
});
