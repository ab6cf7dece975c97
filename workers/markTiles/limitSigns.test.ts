/*
 * Places the signs of a small restricted square twice, first without marks and then with a buoy on
 * the spot of the first sign, and expects the same list less that one sign. Whole features are
 * compared in order, so a sign that moved to fill the gap would fail the test.
 */
import { expect, it } from "vitest";
import { annotateMark } from "../../src/chart/marks/annotateMark.ts";
import type { ChartFeature } from "../../src/data/features/feature.ts";
import { limitSigns } from "./limitSigns.ts";

it("a sign of a limit gives way to a mark, and the others stay where they are", () => {
  const area: ChartFeature = {
    type: "Feature",
    id: "no-anchoring",
    properties: { cls: "restricted", noAnchor: 1, src: "test" },
    geometry: {
      type: "Polygon",
      coordinates: [
        [
          [5, 5],
          [5.02, 5],
          [5.02, 5.02],
          [5, 5.02],
          [5, 5],
        ],
      ],
    },
  };
  const all = limitSigns([area], [], 14);
  expect(all.length).toBeGreaterThan(4);
  const [first, ...others] = all;
  // On the limit, beside where the sign's picture is drawn.
  const geometry = first?.geometry.type === "Point" ? first.geometry : null;
  if (!geometry) throw new Error("no sign");
  const buoy = annotateMark({ type: "Feature", id: "buoy", properties: { cls: "buoy", src: "test" }, geometry });
  expect(limitSigns([area], [buoy], 14)).toEqual(others);
});
