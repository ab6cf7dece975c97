/*
 * Counts the repaints HullLayer asks for while one boat jumps in and out of a small view.
 */
import { expect, test, vi } from "vitest";
import { HullLayer } from "./hullLayer.ts";

test("boats that sail out of view do not have the chart drawn; one that comes, and one that leaves, does", () => {
  const triggerRepaint = vi.fn();
  const hulls = new HullLayer();
  const project = ([x, y]: [number, number]) => ({ x, y });
  Object.assign(hulls, {
    map: { transform: { width: 100, height: 50 }, project, getCenter: () => ({ lng: 0 }), triggerRepaint },
  });
  // On a view 100 wide, x from -50 to 150 counts as seen, so only 20 and the step away from it
  // repaint.
  const repaints = [-80, -70, 20, -70, -60].map((lon) => {
    triggerRepaint.mockClear();
    hulls.setBoats([{ boat: { lon, lat: 20, heading: 0 } }]);
    return triggerRepaint.mock.calls.length;
  });
  expect(repaints).toEqual([0, 0, 1, 1, 0]);
});
