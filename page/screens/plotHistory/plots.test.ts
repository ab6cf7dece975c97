// The plots' axes, spans and drawings.
import { describe, expect, it } from "vitest";
import type { WindBucket } from "../../../src/track/historyCharts.ts";
import { axisTicks } from "./plotAxis.ts";
import { thinned, windRuns } from "./plotDrawing.ts";
import { PlotSpan } from "./plotSpan.ts";

const HOUR = 3_600_000;

describe("an axis", () => {
  it.each([
    ["equal values are widened first", [7, 7], {}, 6, 8],
    ["depths take in the surface instead", [7, 7], { zero: true }, 0, 8],
    ["whole steps around the values", [1009.3, 1017.2], {}, 1008, 1018],
    ["none at all", [], {}, 0, 1],
    ["a compass has quarters", [], { fixed: [0, 360] as const }, 0, 360],
  ])("%s", (_, values, options, min, max) => expect(axisTicks(values, options)).toMatchObject({ min, max }));

  it("has no ticks like 0.30000000000000004", () => {
    expect(axisTicks([0, 0.7]).ticks).toEqual([0, 0.2, 0.4, 0.6, 0.8]);
  });
});

describe("the span shown", () => {
  const spanOf = (full = { from: 0, to: 24 * HOUR }) => {
    const held = { full, draws: 0 };
    return {
      held,
      span: new PlotSpan(
        () => held.full,
        () => held.draws++,
      ),
    };
  };

  it("keeps the time under the finger, stays within the whole and is never under ten minutes wide", () => {
    const { span } = spanOf();
    span.zoomAbout(6 * HOUR, 0.25, 8 * HOUR);
    expect(span.view).toEqual({ from: 4 * HOUR, to: 12 * HOUR });
    span.set({ from: -5 * HOUR, to: 3 * HOUR });
    expect(span.view).toEqual({ from: 0, to: 8 * HOUR });
    span.zoomAbout(HOUR, 0.5, 1);
    expect(span.view.to - span.view.from).toBe(HOUR / 6);
  });

  it("follows the whole while that is shown, and else stays where it is", () => {
    const { held, span } = spanOf();
    span.zoomAbout(0, 0, 30 * HOUR);
    expect(span.isWhole).toBe(true);
    held.full = { from: 0, to: 25 * HOUR };
    expect(span.view.to).toBe(25 * HOUR);
    span.set({ from: HOUR, to: 2 * HOUR });
    held.full = { from: 0, to: 26 * HOUR };
    span.refresh();
    expect(span.view).toEqual({ from: HOUR, to: 2 * HOUR });
  });
});

it("a missing minute ends the line of the wind", () => {
  const bucket = (minute: number, mean: number | null = 5): WindBucket => ({
    ...{ t: minute * 60_000, mean, max: null, maxAt: null, dir: null },
  });
  const runs = windRuns([bucket(0), bucket(1), bucket(3), bucket(4, null), bucket(5)]);
  expect(runs.map((run) => run.map(({ t: at }) => at / 60_000))).toEqual([[0, 1], [3], [5]]);
});

it("of a crowded column of pixels its ends and its extremes stay", () => {
  const points = Array.from({ length: 1000 }, (_, i) => ({ x: i / 250, y: i === 300 ? -9 : i === 310 ? 99 : i % 7 }));
  const kept = thinned(points);
  expect(kept.length).toBeLessThanOrEqual(16);
  expect(kept.map(({ y }) => y)).toEqual(expect.arrayContaining([-9, 99]));
  expect([kept[0], kept.at(-1)]).toEqual([points[0], points.at(-1)]);
});
