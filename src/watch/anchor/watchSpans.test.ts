/*
 * Checks how a list of armed spans grows, is cut and is read back. noteWatch answers undefined
 * when the list already says what is so now, and otherwise a new list, which the table compares
 * whole.
 */
import { expect, it } from "vitest";
import { closeWatch, noteWatch, parseWatchSpans, type WatchSpan } from "./watchSpans.ts";

const open: WatchSpan = { from: 1000, to: null, src: "boat" };
const closed: WatchSpan = { ...open, to: 5000 };

// Each row has a name, the list before, the time, the armed source and the list expected. With the
// clock back at 4000, the span from 1000 to 5000 is cut to end at 4000 and a new one opens there;
// one that starts at 9000 is dropped at 6000.
it.each<[string, WatchSpan[], number, string | null, WatchSpan[] | undefined]>([
  ["begins a span", [], 1000, "boat", [open]],
  ["leaves the source as it is", [open], 2000, "boat", undefined],
  ["has nothing to say while nothing is armed", [closed], 6000, null, undefined],
  ["follows a change of source", [open], 5000, "device:a1", [closed, { from: 5000, to: null, src: "device:a1" }]],
  ["ends a span", [open], 5000, null, [closed]],
  [
    "cuts off what a clock that ran ahead made of it",
    [closed],
    4000,
    "boat",
    [
      { ...open, to: 4000 },
      { ...open, from: 4000 },
    ],
  ],
  [
    "begins anew where the open span lies ahead",
    [closed, { ...open, from: 9000 }],
    6000,
    "boat",
    [closed, { ...open, from: 6000 }],
  ],
  ["drops a span that lies ahead", [closed, { ...open, from: 9000 }], 6000, null, [closed]],
])("%s", (_, spans, t, src, noted) => {
  expect(noteWatch(spans, t, src)).toEqual(noted);
});

it("keeps the newest 32", () => {
  const spans = Array.from({ length: 32 }, (_, i) => ({ from: i, to: i, src: "boat" }));
  // The 33rd span pushes out the oldest.
  expect(noteWatch(spans, 40, "boat")).toEqual([...spans.slice(1), { from: 40, to: null, src: "boat" }]);
});

it("closes an open span only", () => {
  expect(closeWatch([open], 5000)).toEqual([closed]);
  expect(closeWatch([closed], 6000)).toBeUndefined();
});

it("takes a list whole or not at all", () => {
  const good = [closed, { ...open, from: 5000 }];
  // The extra field is not copied.
  expect(parseWatchSpans(good.map((span) => ({ ...span, more: 1 })))).toEqual(good);
  // Among them are an open span before the last, a start at 4999 under an end at 5000, and 33
  // entries where 32 may be kept.
  for (const bad of [
    [open, { ...open, from: 5000 }],
    [closed, { ...open, from: 4999 }],
    [{ ...closed, to: 999 }],
    [{ from: 1000, src: "boat" }],
    [{ ...open, src: "self" }],
    [{ ...open, src: `device:${"a".repeat(65)}` }],
    [null],
    Array.from({ length: 33 }, () => ({ from: 0, to: 0, src: "boat" })),
    {},
  ]) {
    expect(parseWatchSpans(bad)).toBeUndefined();
  }
});
