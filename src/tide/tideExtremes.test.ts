/*
 * Predicts tides from one or two constituents and checks the turns found in them. The first test
 * looks at spacing, heights and alternation, the second at the ends of the span, the last at the
 * merging of small wiggles.
 */
import { expect, test } from "vitest";
import { tideExtremes } from "./tideExtremes.ts";
import type { TideConstituent } from "./tideModel.ts";

const T = Date.UTC(2030, 5, 1);
const HOUR = 3_600_000;
const wave = (name: string, H: number, g = 0): TideConstituent => ({ name, H, g, nodal: "moment" });

test("a half-daily tide turns every six hours and a bit, highs and lows in turn", () => {
  const turns = tideExtremes([wave("M2", 1)], 3, T, T + 49 * HOUR);
  // Half a period is 6.21 hours, so 49 hours hold 7.9 of them and at least seven turns.
  expect(turns.length).toBeGreaterThanOrEqual(7);
  for (const [i, { kind, h, t }] of turns.entries()) {
    const next = turns[i + 1];
    expect(h).toBeCloseTo(kind === "high" ? 4 : 2, 0);
    if (!next) continue;
    expect(next.kind).not.toBe(kind);
    expect((next.t - t) / HOUR).toBeCloseTo(6.21, 1);
  }
});

test("turns at both ends count, and what lies just outside does not", () => {
  const [first, second] = tideExtremes([wave("M2", 1)], 0, T, T + 24 * HOUR);
  if (!first || !second) throw new Error("no turns");
  expect(tideExtremes([wave("M2", 1)], 0, first.t, second.t)).toEqual([first, second]);
  expect(tideExtremes([wave("M2", 1)], 0, first.t + 60_000, second.t - 60_000)).toEqual([]);
});

test("a stand at high water of a few centimetres is one turn", () => {
  const day = T + 25 * HOUR;
  const plain = tideExtremes([wave("M2", 1)], 0, T, day).length;
  // A quarter-daily wave against the crest dents it.
  const dented = [wave("M2", 1), wave("M4", 0.26, 180)];
  // The dent is about a millimetre deep, far below the threshold of 3% of a range near 2; at 0.7
  // it is about 0.58 deep and its turns stay.
  expect(tideExtremes(dented, 0, T, day)).toHaveLength(plain);
  expect(tideExtremes([wave("M2", 1), wave("M4", 0.7, 180)], 0, T, day).length).toBeGreaterThan(plain);
});
