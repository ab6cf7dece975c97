/*
 * Checks the verdict on the water under and about a boat, on made sea floors whose depth is a
 * function of the metres east and north. A helper builds a window about one place, wraps it in a
 * fact and asks for the verdict on a fix. Which of speed and course the fix has decides how it is
 * judged: lying still, along a course, in every direction or without motion. Further tests hold
 * the points of a disc against a plain listing, go through the reasons for giving no verdict, and
 * turn a verdict into a judgement.
 */
import { describe, expect, test } from "vitest";
import {
  layDepthGrid,
  type MadeWindow,
  madeDepthFact,
  madeDepthWindow,
  type SeaFloor,
} from "../../test/made/madeDepthWindow.ts";
import { inGrid, localDestination, lonLatToCell, metresPerDegLat, metresPerDegLon } from "../geo.ts";
import { groundingVerdict, groundResult } from "../watch/depth/depthJudgement.ts";
import type { JudgedFix } from "./courseJudgement.ts";
import { DEFAULT_DEPTH_PARAMS, type DepthParams } from "./depthAlarmSettings.ts";
import type { DepthWindowData } from "./depthWindowFact.ts";
import { NO_TIDE } from "./tideDatum.ts";
import { pointDisc } from "./waterAbout.ts";

/** Cells of 4.8 m; the window reaches 306 m each way. */
const HERE = { lat: 60, lon: 24 };
const NEVER = Number.POSITIVE_INFINITY;
/**
 * West, south, east and north in degrees: a box that holds the whole window, so any cell without a
 * depth counts as a failed read.
 */
const everywhere = [[20, 55, 30, 65]] as const;

/**
 * What a test changes from the defaults: how the window is made, the fact around it, and the
 * boat's depth settings.
 */
interface Case {
  readonly win?: MadeWindow;
  readonly data?: Partial<DepthWindowData>;
  readonly boat?: Partial<DepthParams>;
}

/**
 * A fix without `sog` has a motion not yet judged; one with `sog` above 0 but no `cog` may be
 * heading anywhere.
 */
function judge(floor: SeaFloor, fix: Partial<JudgedFix>, { win, data, boat }: Case = {}) {
  const fact = madeDepthFact(madeDepthWindow(HERE, floor, win), data);
  return groundingVerdict(fact, { ...HERE, ...fix }, { ...DEFAULT_DEPTH_PARAMS, ...boat }, "known");
}

const flat =
  (depth: number): SeaFloor =>
  () =>
    depth;
/** Ten metres of water, and less from so far north of the boat on. */
const shoal =
  (fromM: number, depth: number): SeaFloor =>
  (_, north) =>
    north > fromM ? depth : 10;

describe("a boat that lies still", () => {
  const tide = { ...NO_TIDE, now: 0.4, rate: -0.6 };

  test("floats over enough water, however the tide falls meanwhile", () => {
    // 2 m of depth and 0.4 m of tide less a draft of 1.8 m leave 0.6 m. The tide falls 0.6 m an
    // hour, which takes less than a millimetre off in the 5 s horizon.
    const { ground } = judge(flat(2), { sog: 0 }, { win: { tide, sigmaM: 0.3 } });
    expect(ground).toMatchObject({ touchSec: NEVER, bareTouchSec: NEVER, horizonSec: 5, clear: true });
    expect(ground?.clearM).toBeCloseTo(0.6 - (0.6 * 5) / 3600, 6);
    expect(ground?.sigmaM).toBeCloseTo(0.3);
  });

  test("touches when the tide leaves her within the reaction time", () => {
    // 1.4 + 0.41 m of water is 0.01 m more than the keel needs. A fall of 12 m an hour is 1 m in
    // 300 s, so that is gone after 3 s. No extra clearance is asked for, hence both keels touch
    // together.
    const { ground } = judge(flat(1.4), { sog: 0 }, { win: { tide: { ...tide, now: 0.41, rate: -12 } } });
    expect(ground?.touchSec).toBeCloseTo(3, 5);
    expect(ground).toMatchObject({ bareTouchSec: ground?.touchSec, clear: false });
  });

  test("is not clear where a cell within the fix's accuracy is shallow", () => {
    const near = (acc: number) => judge(shoal(30, 1), { sog: 0, acc }).ground?.clear;
    expect([near(15), near(40)]).toEqual([true, false]);
  });

  test("is not clear where the accuracy reaches beyond the window", () => {
    // The water is deep wherever it is known, but 400 m reaches past the 306 m of the window, and
    // what lies there cannot be called clear.
    expect(judge(flat(9), { sog: 0, acc: 400 }).ground).toMatchObject({ touchSec: NEVER, clear: false });
  });

  test("takes a new depth correction at once, also for what the window was built with", () => {
    // The window was built without a correction and the boat now has 0.5 m. The depth becomes 1.5
    // + 0.5 = 2 m, and a cell of the window need only be deeper than 1.8 - 0.5 = 1.3 m. Without
    // the correction 1.5 m is less than the draft.
    const shallow = { boat: { waterLevel: 0.5 }, win: { offset: 0 } };
    expect(judge(flat(1.5), { sog: 0 }, shallow).ground).toMatchObject({ touchSec: NEVER, clear: true });
    expect(judge(flat(1.5), { sog: 0 }).ground).toMatchObject({ touchSec: 0, clear: false });
  });
});

describe("a course", () => {
  /** 30 m and 10 s to a stop. */
  const north = { sog: 3, cog: 0 };

  test("counts the seconds to a shoal ahead, for the wanted clearance and for the bare keel", () => {
    // The wanted clearance makes the alarm keel 1.8 + 1 = 2.8 m deep, so it touches on 2 m while
    // the bare keel passes with 0.2 m to spare. At 3 m/s the 20 m take about 6.7 s; the bounds
    // below leave room for the size of cells and steps.
    const { ground } = judge(shoal(20, 2), north, { boat: { alarmUkc: 1 } });
    expect(ground?.touchSec).toBeGreaterThan(5);
    expect(ground?.touchSec).toBeLessThan(8);
    expect(ground).toMatchObject({ bareTouchSec: NEVER, horizonSec: 10, clear: false });
    expect(ground?.clearM).toBeCloseTo(0.2);
    // On 1 m the bare keel strikes too, and then no clearance is given.
    const bare = judge(shoal(20, 1), north).ground;
    expect(bare?.bareTouchSec).toBe(bare?.touchSec);
    expect(bare).not.toHaveProperty("clearM");
  });

  test.each([
    ["astern", { sog: 3, cog: 180 }, 20],
    ["beyond the way to a stop", north, 40],
  ])("has nothing to fear from a shoal %s", (_, fix, fromM) => {
    expect(judge(shoal(fromM, 0.5), fix).ground?.touchSec).toBe(NEVER);
  });

  test("touches where no depth is known, and says when that read failed", () => {
    const unknown = shoal(20, Number.NaN);
    const touch = judge(unknown, north);
    expect(touch.ground?.touchSec).toBeGreaterThan(5);
    expect(touch).not.toHaveProperty("failedSince");
    // The time of the first incomplete read goes before the time the window was built, so 50 is
    // told and not 70.
    const failed = judge(unknown, north, { win: { failedAreas: everywhere, builtAt: 70, incompleteSince: 50 } });
    expect(failed).toMatchObject({ ground: { touchSec: touch.ground?.touchSec, failed: true }, failedSince: 50 });
  });

  test("goes on in the strip ahead, and tells when that is missing", () => {
    const fast = { sog: 18, cog: 0 };
    // The way to a stop at 18 m/s is longer than the window. The course runs off known ground
    // before any touch, so there is a gap and not an all-clear.
    expect(judge(flat(10), fast)).toEqual({ groundGap: "ahead-loading" });
    expect(judge(flat(10), fast, { data: { aheadFailure: 7 } })).toEqual({ groundGap: "ahead-failed", failedSince: 7 });
    // The strip's floor is measured from its own middle, 550 m ahead, so its shoal begins 450 m
    // from the boat and is reached after 25 s.
    const ahead = localDestination(HERE.lat, HERE.lon, 550, 0);
    const strip = layDepthGrid(ahead, shoal(-100, 1));
    expect(judge(flat(10), fast, { data: { segs: [strip] } }).ground?.touchSec).toBeCloseTo(450 / 18, 0);
    // A strip without a sampler covers the place but has no depths. That counts as a touch where
    // the window ends, at 306 m or 17 s.
    expect(judge(flat(10), fast, { data: { segs: [{ ...strip, sampler: null }] } }).ground?.touchSec).toBeCloseTo(
      306 / 18,
      0,
    );
  });
});

describe("a boat that moves nobody knows where", () => {
  test("fears a shoal on any side", () => {
    const behind: SeaFloor = (_, north) => (north < -20 ? 1 : 10);
    const [ahead, astern] = [shoal(20, 1), behind].map((floor) => judge(floor, { sog: 3 }).ground?.touchSec ?? 0);
    expect(ahead).toBeGreaterThan(5);
    expect(ahead).toBeLessThan(8);
    // The same distance to the south must give the same time, to within half a second.
    expect(astern).toBeCloseTo(ahead ?? 0, 0);
  });

  test("is clear in deep water", () => {
    const { ground } = judge(flat(10), { sog: 3 }, { win: { sigmaM: 0.4 } });
    expect(ground).toMatchObject({ touchSec: NEVER, bareTouchSec: NEVER, clear: true });
    expect([ground?.clearM, ground?.sigmaM]).toEqual([expect.closeTo(8.2), expect.closeTo(0.4)]);
  });

  test("rests on failed reads only when they bring the touch", () => {
    const win = { failedAreas: everywhere };
    expect(judge(shoal(20, Number.NaN), { sog: 3 }, { win })).toMatchObject({
      ground: { failed: true },
      failedSince: 0,
    });
    // The unread water lies 20 m north, but a shoal that was read lies 10 m south and is touched
    // first. The verdict would be the same without the failed read, so it is not marked as failed.
    const nearer: SeaFloor = (_, north) => (north > 20 ? Number.NaN : north < -10 ? 1 : 10);
    expect(judge(nearer, { sog: 3 }, { win }).ground).not.toHaveProperty("failed");
  });

  test("at a wild speed is judged as far as the window goes, at once", () => {
    // A disc of such a radius could not be listed point by point; the test ends only if the work
    // is bound to the window.
    for (const sog of [60, 514, 1e9, 1e200]) {
      expect(judge(flat(10), { sog })).toEqual({ groundGap: "ahead-loading" });
      expect(judge(shoal(20, 1), { sog }).ground?.touchSec).toBeCloseTo(20 / sog, 0);
    }
  });
});

/** Every point of the disc, whatever the grid. */
function discOffsets(radius: number, step: number): [east: number, north: number][] {
  // With a radius of 30 m and steps of 2.4 m this is 12 steps each way, the last at 28.8 m.
  const n = Math.floor(radius / step);
  const points: [number, number][] = [[0, 0]];
  for (let j = -n; j <= n; j++) {
    for (let i = -n; i <= n; i++) {
      if ((i !== 0 || j !== 0) && Math.sqrt(i * i + j * j) * step <= radius) points.push([i * step, j * step]);
    }
  }
  // The lattice stops short of the radius, so points on the rim close it, no further apart than
  // one step and at least 8 of them.
  const rim = Math.max(8, Math.ceil((2 * Math.PI * radius) / step));
  for (let a = 0; a < rim; a++) {
    const angle = (2 * Math.PI * a) / rim;
    points.push([radius * Math.cos(angle), radius * Math.sin(angle)]);
  }
  return points;
}

test("a disc holds the points in reach that lie in the grid, in their order", () => {
  const win = madeDepthWindow(HERE, (east, north) => 50 + east / 100 + north / 10);
  for (const [radius, offEast, covered] of [
    [30, 0, true],
    [30, 290, false],
    [500, 100, false],
    [900, 0, false],
  ] as const) {
    // From 290 m east a radius of 30 m passes the window's edge at 306 m, so that disc is not
    // covered.
    const fix = localDestination(HERE.lat, HERE.lon, offEast, 90);
    const { cells, covered: isCovered } = pointDisc(win, fix, radius, 0, 50);
    expect(isCovered).toBe(covered);
    const inside = discOffsets(radius, win.grid.cellSize / 2).filter(([east, north]) => {
      const place = { lon: fix.lon + east / metresPerDegLon(fix.lat), lat: fix.lat + north / metresPerDegLat(fix.lat) };
      return inGrid(win.grid, lonLatToCell(win.grid, place.lon, place.lat));
    });
    // The distances are rounded to single precision, as the comparison is exact. The order counts
    // too: the search for the shallowest cell starts from the first point and needs it to be the
    // fix.
    const distances = inside.map(([east, north]) => Math.fround(Math.hypot(east, north)));
    expect(Float32Array.from(cells.r.subarray(0, cells.count))).toEqual(Float32Array.from(distances));
  }
});

describe("what cannot be judged", () => {
  const boat = DEFAULT_DEPTH_PARAMS;
  const fix = { ...HERE, sog: 0 };
  const win = madeDepthWindow(HERE, flat(5));
  const far = { ...fix, lat: 61 };

  // The verdicts are worked out while the table is built, so one that throws stops the file from
  // loading instead of failing its own row.
  test.each([
    ["no fix", groundingVerdict(madeDepthFact(win), null, boat, "known"), { groundGap: "depth-loading" }],
    ["no window", groundingVerdict(null, fix, boat, "known"), { groundGap: "depth-loading" }],
    [
      "no window for want of a tide",
      groundingVerdict({ id: "", data: null }, fix, boat, "pending"),
      { groundGap: "tide-pending" },
    ],
    [
      "a window that failed",
      groundingVerdict({ id: "", data: null, failedSince: 9 }, fix, boat, "none"),
      { groundGap: "depth-failed", failedSince: 9 },
    ],
    [
      "a fix outside the chart",
      groundingVerdict({ id: "", data: null, noChart: true }, fix, boat, "known"),
      { groundGap: "no-chart" },
    ],
    [
      "a tide that failed",
      groundingVerdict(madeDepthFact(win, { tideStatus: "failed" }), fix, boat, "known"),
      { groundGap: "tide-failed" },
    ],
    [
      "a fix outside the window",
      groundingVerdict(madeDepthFact(win), far, boat, "known"),
      { groundGap: "depth-loading" },
    ],
    ["no depth at the fix", judge(flat(Number.NaN), { sog: 0 }), { groundGap: "nodata" }],
    [
      "none for a failed read",
      judge(flat(Number.NaN), { sog: 0 }, { win: { failedAreas: everywhere, builtAt: 8 } }),
      { groundGap: "depth-failed", failedSince: 8 },
    ],
    ["no motion yet", judge(flat(5), {}), { groundGap: "course-unknown", groundAfloatNow: true }],
  ])("%s", (_, verdict, expected) => {
    expect(verdict).toEqual(expected);
    // No gap may pass for a judgement, not even the one that knows her to be afloat.
    expect(groundResult(verdict, 0)).toBeNull();
  });

  test("without a motion only a keel on the bottom counts", () => {
    const boat = { alarmUkc: 1 };
    // 2 m is less than the alarm keel's 2.8 m but more than the draft of 1.8 m; 1 m is less than
    // both.
    expect(judge(flat(2), {}, { boat }).ground).toMatchObject({ touchSec: 0, bareTouchSec: NEVER, horizonSec: 5 });
    expect(judge(flat(1), {}, { boat }).ground).toMatchObject({ touchSec: 0, bareTouchSec: 0 });
  });
});

test("a verdict becomes a judgement", () => {
  // 77 is the time handed in, and comes back as `at` of the touch.
  const judged = groundResult(judge(shoal(20, 2), { sog: 3, cog: 0 }, { boat: { alarmUkc: 1 } }), 77);
  expect(judged).toMatchObject({
    clear: false,
    ashoreSec: NEVER,
    bareNow: false,
    shallow: { shallow: true, clearM: expect.closeTo(0.2) },
    touch: { bareSec: NEVER, horizonSec: 10, at: 77, afloat: false },
  });
});
