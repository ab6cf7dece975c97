/*
 * Walks one doubt through eight hours, a minute at a time, and collects the minutes in which it is
 * told again. Each minute goes from `observe` to `has`, then to `heard` where nothing stands told,
 * and a fresh object takes over from the snapshot. The first telling, before the loop, is not
 * collected.
 */
import { expect, it } from "vitest";
import { ToldDoubts } from "./toldDoubts.ts";

const MINUTE = 60_000;

/** Of what was told in the evening. */
it.each<[string, readonly number[], (minute: number) => boolean]>([
  ["that was gone for two hours, and stays", [135], (minute) => minute < 1 || minute >= 120],
  ["that was gone for ten minutes alone, and stays", [25], (minute) => minute < 1 || minute > 9],
  ["that has a good moment every ten minutes", [136], (minute) => minute < 1 || (minute >= 120 && minute % 10 !== 0)],
  ["that comes for ten minutes, and goes for five", [], (minute) => minute % 15 < 10],
  ["that comes for twenty minutes, and goes for five", [40], (minute) => minute % 25 < 20],
  ["that comes and goes until midnight, and stays", [40, 155], (minute) => minute % 25 < 20 || minute >= 130],
  ["that comes for forty minutes, and goes for five", [60, 120, 165], (minute) => minute % 45 < 40 && minute < 180],
  ["that comes once in two hours", [135, 255, 375], (minute) => minute % 120 < 20],
])("a doubt %s is told again in minutes %j, whenever the core ends", (_, minutes, isThere) => {
  let told = new ToldDoubts();
  told.heard("coarse");
  const again: number[] = [];
  for (let minute = 0; minute < 480; minute += 1) {
    const m = minute * MINUTE;
    told.observe(m, new Set(isThere(minute) ? ["coarse"] : []));
    if (!told.has("coarse")) {
      told.heard("coarse");
      again.push(minute);
    }
    // With a restart every minute, `goneM` is the last minute it was there: one seen in minute 19
    // and again in 25 was gone for six.
    const kept = JSON.parse(JSON.stringify(told.snapshot(m)));
    told = new ToldDoubts();
    told.restore(kept);
  }
  expect(again).toEqual(minutes);
});
