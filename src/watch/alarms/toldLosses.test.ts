/*
 * Plays losses of a position to the chime counter and notes after how many minutes each may first
 * chime. The minutes run on from one loss to the next, since the wait depends on the chimes heard
 * before. A second case covers a clock that starts over.
 */
import { expect, it } from "vitest";
import { ToldLosses } from "./toldLosses.ts";

const MINUTE = 60_000;

it("a position that comes and goes chimes three times, then once it is lost for longer, and anew after an hour without a loss", () => {
  let losses = new ToldLosses();
  const chimesAfter: (number | undefined)[] = [];
  let minute = 0;
  for (const { lost, good } of [
    ...Array(7).fill({ lost: 20, good: 10 }),
    { lost: 60, good: 60 },
    { lost: 1, good: 0 },
  ]) {
    let after: number | undefined;
    for (let lasts = 0; lasts < lost + good; lasts += 1, minute += 1) {
      losses.observe(minute * MINUTE, lasts < lost);
      if (lasts < lost && after === undefined && losses.mayChime(minute * MINUTE)) {
        after = lasts;
        losses.heard();
      }
      const kept = JSON.parse(JSON.stringify(losses.snapshot()));
      losses = new ToldLosses();
      losses.restore(kept);
    }
    // Completes the good hour: the loop stops a minute short of it, and the next loss would begin
    // before the count went back to zero.
    losses.observe(minute * MINUTE, false);
    chimesAfter.push(after);
  }
  expect(chimesAfter).toEqual([0, 0, 0, 15, undefined, undefined, undefined, 30, 0]);
});

it("one that is still lost once the clock began anew chimes", () => {
  const losses = new ToldLosses();
  losses.observe(100 * MINUTE, true);
  losses.clear();
  losses.observe(MINUTE, true);
  expect(losses.mayChime(MINUTE)).toBe(true);
});
