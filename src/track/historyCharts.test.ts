/*
 * Checks how wind frames are gathered into minutes and summed up, and which charts come out of a
 * mixed series.
 */
import { expect, test } from "vitest";
import { bucketGaps, historyCharts, windBuckets, windStats } from "./historyCharts.ts";
import { emptyObservations } from "./observationSeries.ts";
import type { TrackFix } from "./trackFix.ts";

const MINUTE = 60_000;

test("the wind comes by the minute, with its highest gust and the gaps between", () => {
  const frames = [
    { t: 1000, trueWindMeanKt: 10, trueWindGustKt: 15, trueWindDirDeg: 350 },
    { t: 30_000, trueWindMeanKt: 12, trueWindGustKt: 14, trueWindDirDeg: 10 },
    { t: 31_000, stwKt: 4 },
    { t: 4 * MINUTE + 1, trueWindDirDeg: 90 },
    { t: 9 * MINUTE, trueWindMeanKt: 3 },
  ];
  // The frame at nine minutes falls past the end. A minute with only a direction still gets a
  // bucket, with null speeds; minutes without wind get none.
  const buckets = windBuckets({ frames }, 0, 8 * MINUTE);
  expect(buckets).toMatchObject([
    { t: 0, mean: 11, max: 15, maxAt: 1000 },
    { t: 4 * MINUTE, mean: null, max: null, maxAt: null },
  ]);
  // 350° and 10° must average round the circle to 0°, not to 180°.
  expect(buckets[0]?.dir).toBeCloseTo(0);
  expect(bucketGaps(buckets, 0, 7 * MINUTE)).toEqual([[MINUTE, 4 * MINUTE]]);
  expect(bucketGaps([], 0, 3 * MINUTE)).toEqual([[0, 3 * MINUTE]]);
  // The minute from 4:00 is not given at 4:30, while it still runs, but is until just before 8:00.
  // The peak stands even when no minute does.
  expect(windStats(buckets, 4.5 * MINUTE)).toEqual({ minute: null, peak: { kt: 15, at: 1000 } });
  expect(windStats(buckets, 8 * MINUTE - 1).minute?.t).toBe(4 * MINUTE);
  expect(windStats(buckets, 8 * MINUTE).minute).toBeNull();
});

test("each instrument that said something has a chart", () => {
  const fix: TrackFix = { t: 5, lat: 0, lon: 0, accuracy: null, speed: 1852 / 3600, course: null };
  const series = {
    ...emptyObservations(),
    frames: [{ t: 1, heelDeg: -4 }],
    depths: [{ t: 2, noBottom: true as const }],
  };
  // 1852 m in an hour is 1 kn. The fix without a speed adds no point, and a depth without a bottom
  // makes no chart.
  expect(historyCharts(series, [fix, { ...fix, speed: null }])).toEqual([
    { id: "speed", title: "Speed", unit: "kn", kind: "speed", lines: [{ label: "SOG", points: [{ t: 5, v: 1 }] }] },
    {
      id: "heel-trim",
      title: "Heel and trim",
      unit: "°",
      kind: "signed",
      lines: [{ label: "Heel", points: [{ t: 1, v: -4 }] }],
    },
  ]);
});
