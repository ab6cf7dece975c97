/*
 * Steps a barometer through chosen monotonic times and checks when it asks the host, and when it
 * next wants to be stepped.
 */
import { expect, it } from "vitest";
import { Barometer } from "./barometer.ts";
import type { CoreRequest } from "./request.ts";

/** When the device was asked, of these steps. */
function asked(barometer: Barometer, steps: readonly number[], wanted = true): number[] {
  return steps.filter((m) => {
    const requests: CoreRequest[] = [];
    barometer.step({ t: 0, m }, wanted, requests);
    return requests.length > 0;
  });
}

it("asks every 20 s while wanted", () => {
  const barometer = new Barometer();
  // The read at 0 puts the next at 20_000, so 19_999 is too early; the read at 20_000 puts it at
  // 40_000.
  expect(asked(barometer, [0, 10_000, 19_999, 20_000, 20_001])).toEqual([0, 20_000]);
  expect(barometer.due()).toBe(40_000);
  expect(asked(barometer, [40_000], false)).toEqual([]);
  expect(barometer.due()).toBeNull();
});

it("does not ask a device without a barometer again", () => {
  const barometer = new Barometer();
  asked(barometer, [0]);
  // True means that the device has none.
  barometer.answered(true);
  expect(asked(barometer, [20_000, 900_000])).toEqual([]);
  expect(barometer.due()).toBeNull();
});
