import { expect, test } from "vitest";
import { type LatLon, offsetMetres } from "../../../src/geo.ts";
import { MadeWay } from "./madeWay.ts";

const HERE: LatLon = { lat: 46.83, lon: -29.99 };

test.each<[string, number, (minute: number) => number, boolean]>([
  ["swings at anchor", 0.4, (minute) => 35 * Math.sin(minute * 2), true],
  ["drifts", 0.5, (minute) => 30 * minute, false],
  [
    "fell back from her anchor a minute ago",
    0.4,
    (minute) => 150 * Math.min(58, minute) - 25 * Math.max(0, minute - 58),
    true,
  ],
  ["came back, and drifts on", 0.5, (minute) => Math.abs(30 * (minute - 20)), false],
  ["lies where she sailed to an hour ago", 0.4, (minute) => Math.min(1000, 200 * minute), true],
  ["has just set out", 2, () => 0, false],
])("whether a boat lies in one place that %s", (_, sogMps, eastAt, isLying) => {
  const way = new MadeWay();
  let last = false;
  for (let minute = 0; minute <= 60; minute += 0.5) {
    last = way.isLying(offsetMetres(HERE, eastAt(minute), 0), sogMps, minute * 60_000);
  }
  expect(last).toBe(isLying);
});
