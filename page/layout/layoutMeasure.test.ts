/*
 * Checks calculations that need only numbers and boxes: how wide a task is beside the chart, how
 * many cells the chart lacks, and what is left of a room beside an item.
 */
import { expect, test, vi } from "vitest";
import { cutAway } from "./chartRoom.ts";
import { type ChartView, chartShortfall, taskPanelWidth } from "./layoutMeasure.ts";

// At 740 pixels the usual 300 would grow to 480, but half the window stops it at 370. At 560 that
// half is 280, and the usual 300 stays.
test.each([
  [600, 1, 300],
  [1000, 1, 380],
  [2000, 1, 440],
  [740, 1.6, 370],
  [1440, 1.6, 704],
  [560, 1.6, 300],
])("beside %d pixels, with words %d times as large, a task is %d wide", (inner, scale, width) => {
  expect(taskPanelWidth(inner, scale)).toBe(width);
});

test("a chart with room to spare is not touched to find out, a tight one counts only what is chart", () => {
  // 48 by 48 cells of 10 pixels; half of them are wanted.
  const isChart = vi.fn((x: number) => x >= 20);
  const view: ChartView = { floor: 0.5, width: 480, height: 480, isChart };
  const covered = (columns: number) => [{ left: 480 - columns * 10, top: 0, right: 480, bottom: 480 }];
  expect(chartShortfall(view, covered(23))).toBe(0);
  expect(isChart).not.toHaveBeenCalled();
  // 24 free columns are just enough, without the spare one that skips the touches; two of them lie
  // left of x = 20 and are no chart.
  expect(chartShortfall(view, covered(24))).toBe(2 * 48);
  expect(chartShortfall({ ...view, isChart: null }, covered(26))).toBe(2 * 48);
  expect(chartShortfall({ ...view, floor: 0 }, covered(48))).toBe(0);
});

test("a room beside an item keeps its largest side, and the first named of equals", () => {
  const room = { left: 0, top: 0, right: 100, bottom: 100 };
  const item = { left: 60, top: 60, right: 90, bottom: 90 };
  expect(cutAway(room, item, ["bottom", "right", "left"])).toEqual({ ...room, bottom: 60 });
  expect(cutAway(room, item, ["right", "bottom"])).toEqual({ ...room, right: 60 });
  expect(cutAway(room, { ...item, left: 80 }, ["bottom", "right", "left"])).toEqual({ ...room, right: 80 });
  expect(cutAway(room, { ...item, top: 100, bottom: 120 }, ["bottom"])).toBe(room);
});
