/*
 * Tests the parts of a stern-to approach one by one: the planned berth, the blended depth, the
 * spoken countdown, the pace of fixes and the readiness text. Times are passed in as plain
 * numbers, so no test waits on a clock. The berth cases share one quay line, with a point on
 * either side of it to choose the side.
 */
import { expect, test } from "vitest";
import { distanceM, localDestination, metresFrom } from "../../geo.ts";
import { NAMESPACES } from "../../i18n/en/index.ts";
import { useEnglish } from "../../i18n/index.ts";
import { DepthBlend } from "./depthBlend.ts";
import { DropCountdown } from "./dropCountdown.ts";
import { FixCadence } from "./fixCadence.ts";
import { quayFrame, sternToGhost } from "./quayFrame.ts";
import { sternToReadiness } from "./sternToReadiness.ts";

/** A quay that runs east. */
const A = { lat: 43, lon: 16 };
const LINE = { a: A, b: localDestination(A.lat, A.lon, 40, 90) };
const NORTH = localDestination(A.lat, A.lon, 60, 0);
const SOUTH = localDestination(A.lat, A.lon, 60, 180);
/**
 * From the line outwards: stern at 2 m, bow at 2 + 12 = 14 m, anchor at 14 + 30 = 44 m.
 */
const PLAN = { line: LINE, boatSide: SOUTH, beam: 4, loa: 12, sternM: 2, chainM: 30 };

test("the berth lies off the quay on the boat's side, its anchor ahead of the bow", () => {
  expect(quayFrame(LINE, NORTH).n.y).toBeCloseTo(1, 3);
  expect(quayFrame(LINE, SOUTH).n.y).toBeCloseTo(-1, 3);
  // Two equal points give no direction; the length falls back to 1, so t is zero and not NaN.
  expect(quayFrame({ a: A, b: A }).t).toEqual({ x: 0, y: 0 });
  const { headingDeg, stern, bow, anchor, anchorFromLineM } = sternToGhost(PLAN);
  expect([headingDeg, anchorFromLineM]).toEqual([expect.closeTo(180, 1), 44]);
  expect([distanceM(stern, bow), distanceM(bow, anchor), metresFrom(A, anchor)[1]]).toEqual([
    expect.closeTo(12, 1),
    expect.closeTo(30, 1),
    expect.closeTo(-44, 0),
  ]);
  // A negative chain counts as none, which puts the anchor on the bow. The shift runs from the
  // line's middle, 20 m east of A, so the bow is 30 m east.
  const short = sternToGhost({ ...PLAN, chainM: -5 }, 10);
  expect([distanceM(short.anchor, short.bow), metresFrom(A, short.bow)[0]]).toEqual([0, expect.closeTo(30, 0)]);
});

test("the depth at the anchor follows the sounder while it is heard", () => {
  const blend = new DepthBlend();
  expect(blend.at(0, null)).toBeNull();
  // Sounder less chart is -2.5 m. A charted 6 m becomes 3.5 m, while 2 m would fall below zero and
  // stays as charted. After a minute the offset is stale and the chart stands alone.
  blend.sample(1000, 5, 7.5);
  expect(blend.at(2000, 6)).toEqual({ depthM: 3.5, source: "chart + sounder" });
  expect(blend.at(2000, 2)).toEqual({ depthM: 2, source: "chart" });
  expect(blend.at(2000, null)).toEqual({ depthM: 5, source: "sounder" });
  expect(blend.at(60_000, 6)).toEqual({ depthM: 6, source: "chart" });
});

/** Each word with the second at which it was said; `toDrop` tells what is estimated then. */
function called(toDrop: (s: number) => number | null, untilS: number, stepS = 0.25): string[] {
  // With no lead for speech, each word falls on its exact second.
  const countdown = new DropCountdown(0);
  const words: string[] = [];
  for (let s = 0; s <= untilS; s += stepS) {
    const word = countdown.update(toDrop(s), s * 1000);
    if (word) words.push(`${word} ${s}`);
  }
  return [...words, countdown.state];
}

// Only the first word goes by the estimate; it fixes the moment of the drop 3 s later, and the
// rest follow the clock. So a late start at 1.5 s still says all four words, and a jump to 40
// changes nothing. At -2 s, beyond the limit of -1, it never starts.
test.each([
  ["on time", (s: number) => 10 - s, ["three 7", "two 8", "one 9", "drop 10", "dropped"]],
  ["asked late", (s: number) => 1.5 - s, ["three 0", "two 1", "one 2", "drop 3", "dropped"]],
  [
    "estimates that jump once it began",
    (s: number) => (s < 8 ? 10 - s : 40),
    ["three 7", "two 8", "one 9", "drop 10", "dropped"],
  ],
  ["past the point", (s: number) => -2 - s, ["waiting"]],
  ["no depth", () => null, ["unknown"]],
  ["not approaching", () => Number.POSITIVE_INFINITY, ["away"]],
])("the countdown, %s", (_, toDrop, words) => {
  expect(called(toDrop, 12)).toEqual(words);
});

test("words that came too late are left out", () => {
  const countdown = new DropCountdown(0);
  // By 2.1 s only 0.9 s remain until the fixed drop, so "one" is due and "two" is skipped.
  expect([3, 0.9, 0].map((left, i) => countdown.update(left, [0, 2100, 3000][i] ?? 0))).toEqual([
    "three",
    "one",
    "drop",
  ]);
});

test("a source that usually speaks each second has stopped after some of them", () => {
  const cadence = new FixCadence();
  // Three fixes make two intervals, one short of what a median is taken from.
  for (const s of [0, 1, 2]) cadence.see(s * 1000, s * 1000 + 200);
  expect(cadence.heldAfterMs).toBe(Number.POSITIVE_INFINITY);
  cadence.see(3000, 3200);
  // Ignored, as its fix time is not newer. The result is the median delay of 200 ms plus three
  // intervals of 1000 ms.
  cadence.see(3000, 9000);
  expect(cadence.heldAfterMs).toBe(3200);
});

test("what is missing for the call is told in its order", () => {
  useEnglish(Object.values(NAMESPACES));
  const speech = { state: "blocked", why: "This browser cannot speak" } as const;
  const rest = { positionProblem: null, leadS: 4, dropRateSet: true, across: false, bowFirst: false };
  expect(sternToReadiness({ ...rest, planned: false, taps: 0, speech })).toEqual({
    ready: false,
    text: "Not ready: no quay line yet — tap two points on the quay; This browser cannot speak — fix that, then tap Test the call.",
  });
  // Speech that nobody has heard yet does not block readiness; only "blocked" does.
  const unheard = { state: "unknown", why: "Speech was not heard yet" } as const;
  // Who creeps waits for a call that never comes.
  expect(sternToReadiness({ ...rest, planned: true, taps: 2, speech: unheard })).toMatchObject({
    ready: true,
    text: expect.stringMatching(/^Ready: back in at 0\.2 kn or more, I call the drop\./),
  });
  // The missing depth is named, not the pay-out rate, because dropRateSet is true.
  const lacking = { ...rest, planned: true, taps: 2, speech: unheard, leadS: null, bowFirst: true };
  expect(sternToReadiness(lacking).text).toMatch(/^Not ready: no depth .*; the bow points at the quay/);
});
