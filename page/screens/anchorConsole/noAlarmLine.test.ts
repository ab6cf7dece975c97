/*
 * Checks, for one anchor throughout, when a dismissed line shows again. Only `root.hidden` is
 * read, so a plain object serves as the element and the stubbed frame callback never has to run.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NoAlarmLine } from "./noAlarmLine.ts";

beforeEach(() => {
  vi.stubGlobal("document", { createElement: () => ({}) });
  vi.stubGlobal("requestAnimationFrame", () => 0);
});
afterEach(() => vi.unstubAllGlobals());

test("who does not want to be told of an anchor without alarm is told again once the alarm was on, or nobody else watches", () => {
  const line = new NoAlarmLine(() => {});
  const isTold = (time: number, alarmOn: boolean, crewWatches = false) => {
    line.sync({ anchor: { lat: 43, lon: 16, time }, alarmOn, anchorTaskOpen: false, crewWatches });
    return !line.root.hidden;
  };
  const told = [isTold(1, false)];
  line.later();
  told.push(isTold(1, false), isTold(1, true), isTold(1, false));
  line.later();
  // Still dismissed while the crew watches; the change from true to false clears the dismissal.
  told.push(isTold(1, false, true), isTold(1, false, false));
  expect(told).toEqual([true, false, false, true, false, true]);
});
