/*
 * Plays an hour of positions into one MadeWay, a tenth of a minute at a time, and checks only the
 * last answer. The steps must run forward in time, since each answer builds on the distances and
 * times kept from earlier calls.
 */
import { expect, test } from "vitest";
import { type LatLon, offsetMetres } from "../../../src/geo.ts";
import { MadeWay } from "./madeWay.ts";

const HERE: LatLon = { lat: 46.83, lon: -29.99 };
/** For so long she sailed here, faster than any boat swings. */
const SAILED_MIN = 57;
/**
 * 150 m a minute is 2.5 m/s, the speed reported below while she sails.
 */
const sailed = (minute: number) => 150 * Math.min(SAILED_MIN, minute);
const since = (minute: number) => Math.max(0, minute - SAILED_MIN);

test.each<[string, number, (minute: number) => number, boolean]>([
  ["swings at anchor", 0.4, (minute) => 35 * Math.sin(minute * 2), true],
  ["drifts", 0.5, (minute) => 30 * minute, false],
  ["anchored three minutes ago, and swings", 0.2, (minute) => sailed(minute) + 8 * Math.sin(since(minute) * 1.5), true],
  [
    "anchored three minutes ago, and fell back",
    0.4,
    (minute) => sailed(minute) - 25 * Math.min(1, since(minute)),
    true,
  ],
  ["sailed until three minutes ago, and drifts", 0.5, (minute) => sailed(minute) + 30 * since(minute), false],
  ["dragged from where she lay", 0.5, (minute) => 30 * Math.max(0, minute - 50), false],
  ["lies where she sailed to an hour ago", 0.4, (minute) => Math.min(1000, 200 * minute), true],
  ["has just set out", 2, () => 0, false],
])("whether a boat lies in one place that %s", (_, slowMps, eastAt, isLying) => {
  const way = new MadeWay();
  let last = false;
  for (let minute = 0; minute <= 60; minute += 0.1) {
    // Sailing covers 15 or 20 m in a step, while swings and drifts stay at 7 m or less.
    const isSailing = eastAt(minute) - eastAt(minute - 0.1) > 10;
    last = way.isLying(offsetMetres(HERE, eastAt(minute), 0), isSailing ? 2.5 : slowMps, minute * 60_000);
  }
  expect(last).toBe(isLying);
});
