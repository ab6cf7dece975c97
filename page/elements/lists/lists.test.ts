/*
 * Replays pointer events on a bare EventTarget under a fake clock, and counts how often the hold
 * callback and an ordinary click listener run. A row of the table gives the events between a
 * pointerdown at 0 ms and a click at 2000 ms, which the loop adds itself. The second test drives a
 * ListSelection whose ids come from a variable, so that rows can appear and vanish between two
 * calls.
 */
import { afterEach, expect, test, vi } from "vitest";
import { ListSelection } from "./listSelection.ts";
import { onLongPress } from "./longPress.ts";

afterEach(() => {
  vi.useRealTimers();
});

/**
 * Copied onto each plain Event, which has none of these fields; the third item of a move overrides
 * them.
 */
const DOWN = { isPrimary: true, button: 0, clientX: 0, clientY: 0 };

/** What a finger does, each with its time; `busyMs`: the page comes to nothing before. */
test.each<[string, [type: string, atMs: number, more?: object][], { held: number; clicked: number; busyMs?: number }]>([
  ["a tap", [["pointerup", 100]], { held: 0, clicked: 1 }],
  ["a held finger", [["pointerup", 700]], { held: 1, clicked: 0 }],
  ["one that was held while the page was busy", [["pointerup", 700]], { held: 1, clicked: 0, busyMs: 2000 }],
  [
    "one that scrolls the list",
    [
      ["pointermove", 200, { clientY: 15 }],
      ["pointerup", 900],
    ],
    { held: 0, clicked: 1 },
  ],
  [
    "the other button of a mouse",
    [
      ["pointerdown", 0, { button: 2 }],
      ["pointerup", 900],
    ],
    { held: 0, clicked: 1 },
  ],
])("%s", (_, moves, { held, clicked, busyMs = 0 }) => {
  vi.useFakeTimers();
  const element = new EventTarget();
  const [hold, click] = [vi.fn(), vi.fn()];
  onLongPress(element, hold, new AbortController().signal);
  // Added after onLongPress has set its own click listener, whose stopImmediatePropagation then
  // keeps a dropped click from this one.
  element.addEventListener("click", click);
  let nowMs = 0;
  for (const [type, atMs, more] of [["pointerdown", 0] as const, ...moves, ["click", 2000] as const]) {
    // Before `busyMs` the clock stands still. With 2000, the pointerup at 700 comes while the 600
    // ms timer is still pending, so the hold has to follow from the time stamps.
    if (atMs >= busyMs) vi.advanceTimersByTime(atMs - nowMs);
    nowMs = atMs;
    const event = Object.assign(new Event(type, { cancelable: true }), DOWN, more);
    // An event's `timeStamp` has only a getter, so it is covered by a property of the event's own.
    element.dispatchEvent(Object.defineProperty(event, "timeStamp", { value: atMs }));
  }
  expect([hold.mock.calls.length, click.mock.calls.length]).toEqual([held, clicked]);
});

test("rows are picked out of the list as it is now", () => {
  let ids: readonly string[] = [];
  const selection = new ListSelection({ ids: () => ids, changed: () => {}, onDelete: () => {} });
  selection.enter();
  expect(selection.selecting).toBe(false);
  ids = ["a", "b", "c"];
  selection.enter("b");
  selection.toggle("gone");
  expect(selection.selected).toEqual(["b"]);
  selection.toggleAll();
  // Another device deleted one.
  ids = ["a", "c"];
  // All three were picked, but "b" has left the list and no longer counts.
  expect(selection.selected).toEqual(["a", "c"]);
  selection.toggleAll();
  expect(selection.selected).toEqual([]);
  selection.toggle("c");
  selection.exit();
  selection.enter();
  expect(selection.selected).toEqual([]);
});
