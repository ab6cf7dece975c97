/*
 * Checks the words and figures that the HUD shows by calling the functions behind them, without
 * drawing anything. Small builders make a calm default for a probe answer, an episode view and a
 * depth section, and each case overrides just the fields that decide it. The status cases run both
 * judges and then the strip, in the order in which the HUD does. Times are passed in, so the
 * results do not hang on the real clock.
 */
import { afterEach, describe, expect, it } from "vitest";
import { emptyProbeResult, type ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { ENC_LABEL } from "../../../src/data/bathymetry/registryRow.ts";
import { chart } from "../../../src/i18n/en/chart.ts";
import { data } from "../../../src/i18n/en/data.ts";
import { format } from "../../../src/i18n/en/format.ts";
import { grounding } from "../../../src/i18n/en/grounding.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { DEFAULT_UNITS, setUnits } from "../../../src/units.ts";
import type { DepthEpisodeView } from "../../../src/watch/depth/depthEpisode.ts";
import type { DepthSection } from "../../../src/watch/depth/depthSection.ts";
import { DepthAlarmView } from "../../model/depthAlarmView.ts";
import { chartDepth, depthFigure, depthStateOf } from "./depthReadout.ts";
import { chipWords, shownDepthAlarm } from "./groundingChip.ts";
import { groundingStrip, groundingWatchState, type PositionStatus, sounderWatchState } from "./groundingStatus.ts";
import { toBow } from "./windRows.ts";

// The expected values are English text, so these message sets have to be in place before the first
// test runs.
useEnglish([chart, data, format, grounding]);
// The units are shared by all tests in here: left at fathoms, they would spoil the "4.0" expected
// of the chart's depth further down.
afterEach(() => setUnits(DEFAULT_UNITS));

/**
 * Any fixed moment would do, as only the distance of `lastAt` from it counts.
 */
const NOW = 1_800_000_000_000;

describe("a depth", () => {
  // Rounding goes down, so that no more water is shown than there is: 5.49 m gives 5.4, not 5.5.
  // In fathoms 7 m is 22.97 ft, cut to 22, which is 3 fathoms and 4 feet. At 30 m, 16.4 fathoms,
  // the feet are left out.
  it.each([
    ["m", 5.49, "5.4 m"],
    ["ft", 5.49, "18 ft"],
    ["fm", 5.49, "3 fm 0"],
    ["fm", 7, "3 fm 4"],
    ["fm", 30, "16 fm"],
  ] as const)("in %s is rounded to the shoal side: %s is %s", (length, metres, shown) => {
    setUnits({ length });
    const { value, unit } = depthFigure(metres);
    expect(`${value} ${unit}`).toBe(shown);
  });

  // Left as it is, this answer reads as "nodata"; the rows below lay their own fields over it.
  const answer = emptyProbeResult({ id: 1, lon: 2, lat: 46 }, "", "known", true);
  const water: Partial<ProbeAnswer> = { known: true, water: true, currentDepth: 4 };
  // The pair with `inGrid: false` shows that only the loading state of the window parts "loading"
  // from "outside". A depth of -1 is land even though `water` is true.
  it.each([
    [{ noChart: true }, "nochart", "no chart here"],
    [{ tideStatus: "pending" }, "tide-pending", "loading the tide…"],
    [{ inGrid: false, winState: "loading" }, "loading", "loading…"],
    [{ inGrid: false }, "outside", "outside the chart"],
    [{}, "nodata", "no chart data"],
    [{ ...water, currentDepth: -1 }, "land", "land"],
    [water, "ok", "chart"],
    [{ ...water, depthSource: ENC_LABEL }, "ok", "derived from chart"],
    [{ ...water, warning: "x" }, "ok", "chart · data incomplete"],
    [{ ...water, nativeResM: 400 }, "ok", "chart · estimated"],
  ] as const)("answered with %o is %s", (more, state, source) => {
    const given = { ...answer, ...more } as ProbeAnswer;
    expect(depthStateOf(given)).toBe(state);
    // A figure is expected for "ok" alone; every other state shows the dash, and its reason stands
    // in `source`.
    expect(chartDepth(given)).toMatchObject({ source, value: state === "ok" ? "4.0" : "—" });
  });

  // The second argument says that the position is a former one. It changes the source of an answer
  // with a depth, and leaves one without a depth as it was.
  it("of her last known place does not pass for that under her now", () => {
    const given = { ...answer, ...water } as ProbeAnswer;
    expect(chartDepth(given, true)).toMatchObject({ source: "last known spot", value: "4.0", isWhy: true });
    expect(chartDepth(answer, true)).toEqual(chartDepth(answer));
  });
});

/**
 * Armed, calm and without any count unless a case says otherwise; `more` is spread last so that it
 * wins.
 */
const view = (more: Partial<DepthEpisodeView>): DepthEpisodeView => ({
  ...{ arm: "armed", alarm: false, stoodDown: false, muted: false, held: false, bareNow: false, afloatNow: false },
  ...{ touchSec: null, bareTouchSec: null, horizonSec: null, shownSec: null, bareShownSec: null },
  ...{ lockRemainingSec: 0, burst: null, shallow: null },
  ...more,
});

describe("the chip of a depth alarm", () => {
  // `isAground` decides only whether `bareShownSec` is set: that is how the view model tells
  // aground from shallow.
  const alarm = (sec: number, isAground: boolean) => {
    const one = new DepthAlarmView();
    one.update(
      view({ arm: "episode", alarm: true, touchSec: sec, shownSec: sec, bareShownSec: isAground ? sec : null }),
    );
    return one;
  };

  // 12.2 rounds up to 13. Infinity reads as "now", just like 0, while NaN gives no count; as NaN
  // is not finite either, `chipWords` has to ask for it first.
  it.each([
    [12.2, true, "⚠ AGROUND in 13 s"],
    [0, false, "⚠ SHALLOW now"],
    [Number.POSITIVE_INFINITY, false, "⚠ SHALLOW now"],
    [Number.NaN, false, "⚠ SHALLOW"],
  ])("counts %s seconds, aground %s: %s", (sec, aground, words) => {
    expect(chipWords({ sec, aground })).toBe(words);
  });

  // Aground in 40 s beats shallow in 10 s, whichever judge says so; two equal alarms go to the
  // chart. A model that was never updated neither sounds nor is muted, so two of them give no
  // chip.
  it("shows the more urgent one: aground leads, and the chart's of two alike", () => {
    expect(shownDepthAlarm(alarm(40, true), alarm(10, false))).toMatchObject({ judge: "chart", isBoth: true });
    expect(shownDepthAlarm(alarm(10, false), alarm(40, true))).toMatchObject({ judge: "sounder" });
    expect(shownDepthAlarm(alarm(10, false), alarm(10, false))).toMatchObject({ judge: "chart" });
    const calm = new DepthAlarmView();
    expect(shownDepthAlarm(calm, alarm(10, false))).toMatchObject({ judge: "sounder", isBoth: false });
    expect(shownDepthAlarm(calm, calm)).toBeNull();
  });
});

describe("the line of the judges", () => {
  // The judge asks only whether a ground is there and whether it has `failed`, so the cast spares
  // the rest of the type.
  const ground = { clear: true, touchSec: 0, bareTouchSec: 0, horizonSec: 0 } as never;
  // By default both judges are armed and lack nothing, so with both switched on the line stays
  // empty.
  const depth = (more: Partial<DepthSection> = {}): DepthSection => ({
    ...{ grounding: view({}), sounder: view({}), ground: { ground }, sounderGap: null },
    ...{ positionFromCrew: null, boatFromCrew: null, depthFromCrew: null },
    ...more,
  });
  const here: PositionStatus = { hasPosition: true, isExpected: true, isBlocked: false, hasNone: false, lastAt: NOW };
  // The last argument of `groundingStrip` is false even where a case has `alarm: true`; otherwise
  // the strip would be empty and the "sounding" words could not be seen.
  const line = (mode: "off" | "chart" | "sounder" | "both", section: DepthSection, position = here) => {
    const settings = { groundAlarmMode: mode };
    const chartJudge = groundingWatchState(settings, section, position, NOW);
    const { text, severity, kind } = groundingStrip(chartJudge, sounderWatchState(settings, section), false);
    return [text, severity, kind];
  };

  // The row with two gaps shows both judges named; the one with `sounderGap` alone names none. The
  // muted row turns 90 s into "2 min".
  it.each([
    ["off", depth(), ["Grounding alarm off", "info", "status"]],
    ["chart", depth(), ["Grounding alarm: chart", "info", "mode"]],
    ["both", depth(), ["", "", ""]],
    ["both", depth({ sounderGap: "no-bottom" }), ["Grounding alarm: no bottom found", "warn", "status"]],
    [
      "both",
      depth({ ground: { groundGap: "tide-failed" }, sounderGap: "no-speed" }),
      ["Grounding alarm: chart not watching: no tide · sounder no GPS speed", "warn", "status"],
    ],
    [
      "chart",
      depth({ grounding: view({ arm: "episode", alarm: true }), ground: { groundGap: "depth-failed" } }),
      ["Grounding alarm: sounding, depths not loaded", "error", "status"],
    ],
    [
      "chart",
      depth({ grounding: view({ arm: "locked", muted: true, lockRemainingSec: 90 }) }),
      ["Grounding alarm: muted 2 min", "warn", "status"],
    ],
  ] as const)("with %s", (mode, section, expected) => {
    expect(line(mode, section)).toEqual(expected);
  });

  // The last two rows keep the fresh `lastAt` of `here`, which shows that the flags go before the
  // age, and the very last that blocked goes before none.
  it.each([
    [{ lastAt: null }, "gps-wait"],
    [{ lastAt: NOW - 21_000 }, "gps-lost"],
    [{ hasNone: true }, "gps-none"],
    [{ hasNone: true, isBlocked: true }, "gps-blocked"],
  ])("without a position, %o: %s", (more, why) => {
    const settings = { groundAlarmMode: "chart" } as const;
    const position = { ...here, hasPosition: false, ...more };
    expect(groundingWatchState(settings, depth(), position, NOW)).toMatchObject({ state: "blind", why });
    // The same missing position is no lack once nothing on the page expects one.
    expect(groundingWatchState(settings, depth(), { ...position, isExpected: false }, NOW).state).toBe("idle");
  });
});

// 315° clockwise from the bow is 360 - 315 = 45° on the other side.
it("says an angle to the bow as sailors do", () => {
  expect([toBow(30), toBow(315)]).toEqual([
    { figure: 30, side: "S" },
    { figure: 45, side: "P" },
  ]);
});
