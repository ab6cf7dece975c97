import { expect, test, vi } from "vitest";
import { BoatStep, type BoatStepParts } from "./boatStep.ts";

test("the camera follows in each step, also when something was drawn anew", () => {
  const at = { lat: 46.83, lon: -29.99 };
  const frame = vi.fn(() => true);
  const step = new BoatStep({
    boat: { place: null },
    vessel: { setPhoneDot: () => true },
    source: { choose: () => null, boatFromForHud: () => null },
    positions: {
      state: () => null,
      own: () => ({ ...at, time: Date.now(), origin: "self" }),
      ownGpsNone: () => false,
      ownFilter: { velocity: { ve: 0, vn: 0 }, course: () => ({ cog: null }), motion: () => null },
    },
    settings: { vessels: {}, params: {} },
    follow: { frame },
    isDrawnAlready: () => false,
    placedBy: () => undefined,
  } as unknown as BoatStepParts);
  for (const timeMs of [0, 100, 200]) expect(step.run({ timeMs, input: true })).toBe(true);
  expect(frame).toHaveBeenCalledTimes(3);
});
