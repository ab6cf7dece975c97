/*
 * Checks the wording of spoken figures and the timing of callouts. The throttle runs on a made
 * clock, so each expected time follows from the milliseconds passed before it.
 */
import { afterEach, expect, test } from "vitest";
import { callouts } from "../../src/i18n/en/callouts.ts";
import { setLang, useEnglish } from "../../src/i18n/index.ts";
import { setUnits } from "../../src/units.ts";
import { MadeClock } from "../../test/made/madeClock.ts";
import { type Observation, SpokenCalloutThrottle, spokenDepth, spokenFigure } from "./spokenDepth.ts";

useEnglish([callouts]);
// Unit and language are shared by the whole module and would leak into the next test.
afterEach(() => {
  setUnits({ length: "m" });
  setLang("en");
});

test("a depth is said in the user's unit, rounded to the shoal side", () => {
  expect(spokenDepth(3.27)).toEqual({ key: "m:3.2", text: "three point two" });
  expect([Number.NaN, -1].map((metres) => spokenDepth(metres))).toEqual([null, null]);
  setUnits({ length: "ft" });
  // 3 m is 9.84 ft, cut to 9.8.
  expect(spokenDepth(3)).toEqual({ key: "ft:9.8", text: "nine point eight" });
  setLang("fr");
  expect(spokenDepth(3)?.text).toBe("9,8");
});

test("a distance is said with its unit, and without needless zeros", () => {
  // "1.0" must lose its zero before the plural is chosen. "10" has no point and keeps its zero.
  expect(["1.0", "0.5", "12.0", "10"].map((figure) => spokenFigure(figure, "nm")?.text)).toEqual([
    "one nautical mile",
    "zero point five nautical miles",
    "twelve nautical miles",
    "ten nautical miles",
  ]);
});

test("callouts keep their distance, and only fresh and new figures are said", () => {
  const clock = new MadeClock(10_000);
  const said: [text: string, m: number][] = [];
  const throttle = new SpokenCalloutThrottle((text) => said.push([text, clock.m]), {
    now: () => clock.m,
    age: ({ observedAt }: Observation) => observedAt && clock.m - observedAt,
    setTimer: clock.set,
    clearTimer: clock.clear,
  });
  const call = (metres: number) => {
    const figure = { key: `m:${metres}`, text: String(metres) };
    throttle.speakIfChanged(figure, metres, { observedAt: clock.m });
  };
  throttle.start();
  call(10);
  clock.pass(2000);
  call(10.5);
  // 10.5 differs from 10 by less than 7.5 percent and is dropped. 12 is news, but only 2000 ms of
  // the 3000 ms gap are over, so it waits until 13,000.
  call(12);
  expect(said).toEqual([["10", 10_000]]);
  clock.pass(1500);
  expect(said).toEqual([
    ["10", 10_000],
    ["12", 13_000],
  ]);
  // Its turn would come when it is too old.
  clock.pass(100);
  // At 13,600 the gap has 2400 ms to run.
  call(15);
  clock.pass(3000);
  expect([said.length, clock.waiting]).toEqual([2, 0]);
  // Forgets the last figure, without which a second 12 would be no news. The gap since 13,000 is
  // over, so it is said at once.
  throttle.resetValue();
  call(12);
  expect(said.at(-1)).toEqual(["12", 16_600]);
});
