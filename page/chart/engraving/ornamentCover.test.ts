/*
 * Checks the outlines of `coverOf` with points just inside and outside them, on a made-up map
 * where 100 px are one degree.
 */
import { expect, test } from "vitest";
import { areaHolds } from "../../../src/data/geojson.ts";
import { coverOf } from "./ornamentCover.ts";

test("a figure is left out where the edge of rose or title would cut it, and stays beside them", () => {
  const place = (x0: number, y0: number, x1: number, y1: number) => ({ box: { x0, y0, x1, y1 }, step: 0 as const });
  const [rose, cart] = [place(0, 0, 140, 140), place(0, 146, 220, 232)];
  const cover = coverOf({ rose, cart, at: null }, (x, y) => [x / 100, y / 100]);
  const isLeftOut = (x: number, y: number) => cover !== null && areaHolds(cover as never, x / 100, y / 100);
  // The rose's radius of 70 grows by 9 to 79, so it reaches x = 149. The point (135, 5) is about
  // 92 from the middle: inside the box, outside the circle.
  expect([isLeftOut(146, 70), isLeftOut(160, 70), isLeftOut(135, 5)]).toEqual([true, false, false]);
  expect([isLeftOut(226, 190), isLeftOut(240, 190)]).toEqual([true, false]);
  expect(coverOf({ rose: null, cart: null, at: null }, () => [0, 0])).toBeNull();
});
