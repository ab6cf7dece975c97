/*
 * Takes the values of each PARAM_META entry to slider positions and back, the two ends first.
 */
import { expect, test } from "vitest";
import { PARAM_META } from "../../src/settings/boatParams.ts";
import { sliderSpec } from "./sliderSpec.ts";

test.each(PARAM_META)("$key: each of its values has a place on the slider, and is read from it again", (meta) => {
  const slider = sliderSpec(meta);
  expect([slider.value(slider.min), slider.value(slider.max)]).toEqual([meta.min, meta.max]);
  for (let value = meta.min; value <= meta.max; value += meta.step) {
    // Adding steps gathers rounding errors, which an exact comparison would trip over.
    expect(slider.value(slider.position(value))).toBeCloseTo(value, 9);
  }
});
