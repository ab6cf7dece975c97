/*
 * Checks `officialCover` on plain bounds and on an outline narrower than its bounds.
 */
import { expect, it } from "vitest";
import { officialCover } from "./officialCover.ts";

const SIDE_BY_SIDE = [{ bounds: [0, 0, 1, 1] as const }, { bounds: [1, 0, 2, 1] as const }];
/** A chart's own outline: the eastern half of its bounds. */
const HALF = {
  bounds: [0, 0, 1, 1] as const,
  footprint: {
    type: "Polygon" as const,
    coordinates: [
      [
        [0.5, 0],
        [1, 0],
        [1, 1],
        [0.5, 1],
        [0.5, 0],
      ] as [number, number][],
    ],
  },
};

// The second view runs east to 2.5 while the charts end at 2, hence "part". The fourth lies inside
// the bounds of `HALF` but west of its outline, so bounds alone must not count.
it.each([
  [SIDE_BY_SIDE, [0.5, 0.2, 1.5, 0.8], "all"],
  [SIDE_BY_SIDE, [1.5, 0.2, 2.5, 0.8], "part"],
  [SIDE_BY_SIDE, [3, 0, 4, 1], "none"],
  [[HALF], [0.1, 0.1, 0.4, 0.4], "none"],
  [[HALF], [0.4, 0.1, 0.8, 0.4], "part"],
  [[HALF], [0.6, 0.1, 0.9, 0.4], "all"],
] as const)("official charts cover a view: %j %j %s", (areas, view, cover) => {
  expect(officialCover(areas, view)).toBe(cover);
});
