// The plots' axes, spans and drawings.
import { describe, expect, it } from "vitest";
import { axisTicks } from "./plotAxis.ts";
import { PlotSpan } from "./plotSpan.ts";
import { thinnedRuns } from "./thinnedRuns.ts";

/**
 * Checks the arithmetic behind the plots without a page: the limits and ticks of an axis, how a
 * PlotSpan fits and follows its whole, and how thinnedRuns breaks and thins a series. Times are
 * plain milliseconds from zero, so expected values can be worked out by hand. The gestures
 * themselves are not exercised here.
 */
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
    // The span asks for `held.full` each time, so a test can swap the whole under a span that
    // already exists.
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
    // One millisecond is asked for; ten minutes, a sixth of an hour, is what comes out.
    span.zoomAbout(HOUR, 0.5, 1);
    expect(span.view.to - span.view.from).toBe(HOUR / 6);
  });

  it("follows the whole while that is shown, and else stays where it is", () => {
    const { held, span } = spanOf();
    // 30 h is cut to the whole 24 h, which is stored as null and so grows to 25 h below.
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

describe("a long series", () => {
  const MINUTE = 60_000;
  const runsOf = (values: readonly (number | null)[], widthPx = 1000) => {
    const items = values.map((v, i) => ({ t: i * MINUTE, v }));
    const series = { items, at: (item: (typeof items)[number]) => item.t, gapMs: MINUTE };
    const view = { from: 0, to: values.length * MINUTE };
    return thinnedRuns({ ...series, value: ({ v }) => v }, view, widthPx);
  };

  it("ends its line at a missing minute", () => {
    // From minute 1 to minute 3 are two minutes, more than the gap of one, so a new run begins.
    const runs = runsOf([5, 5, null, 5, null, 5]);
    expect(runs.map((run) => run.map(({ t: at }) => at / MINUTE))).toEqual([[0, 1], [3], [5]]);
  });

  it("keeps the ends and extremes of a crowded column of pixels", () => {
    // On 4 px each column holds 250 minutes, so both extremes, at 300 and 310, fall into the
    // second one. At most four points per column make the 16 below.
    const values = Array.from({ length: 1000 }, (_, i) => (i === 300 ? -9 : i === 310 ? 99 : i % 7));
    const [run = [], ...others] = runsOf(values, 4);
    expect([others.length, run.length <= 16]).toEqual([0, true]);
    expect(run.map(({ v }) => v)).toEqual(expect.arrayContaining([-9, 99]));
    expect([run[0]?.t, run.at(-1)?.t]).toEqual([0, 999 * MINUTE]);
  });
});
