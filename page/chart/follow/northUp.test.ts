/*
 * Plays the map's events to a NorthUp by name and looks at isTaken after each act. Placing the
 * camera first clears the mark, so no act inherits it from the one before.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { expect, test } from "vitest";
import { NorthUp } from "./northUp.ts";

test("who moves the chart or presses Follow has taken the camera, until a task places it again", () => {
  const hears = new Map<string, (event: object) => void>();
  // Hearing events is all the map must do here: without a boat, cycle stops before it moves the
  // camera.
  const map = { on: (name: string, hear: (event: object) => void) => hears.set(name, hear) };
  const follow = new NorthUp({
    map: map as unknown as MapRenderer,
    openChart: () => ({ top: 0, right: 0, bottom: 0, left: 0 }),
    onMode: () => {},
  });
  const isTakenAfter = (act: () => void) => {
    follow.placed();
    act();
    return follow.isTaken;
  };
  expect(isTakenAfter(() => follow.cycle(null))).toBe(true);
  expect(isTakenAfter(() => hears.get("dragstart")?.({}))).toBe(true);
  expect(isTakenAfter(() => hears.get("zoomstart")?.({ originalEvent: {} }))).toBe(true);
  // Movements of the page's own.
  expect(isTakenAfter(() => hears.get("zoomstart")?.({}))).toBe(false);
  expect(isTakenAfter(() => follow.resume())).toBe(false);
});
