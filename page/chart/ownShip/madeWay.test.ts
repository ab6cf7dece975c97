import { expect, test } from "vitest";
import { type LatLon, offsetMetres } from "../../../src/geo.ts";
import { MadeWay } from "./madeWay.ts";

const HERE: LatLon = { lat: 46.83, lon: -29.99 };

test.each<[string, number, (minute: number) => number, boolean]>([
  ["swings at anchor", 0.4, (minute) => 35 * Math.sin(minute * 2), false],
  ["drifts", 0.5, (minute) => 30 * minute, true],
  ["lies where she sailed to an hour ago", 0.4, (minute) => Math.min(1000, 200 * minute), false],
  ["has just set out", 2, () => 0, true],
])("whether the course of a boat leads anywhere that %s", (_, sogMps, eastAt, leads) => {
  const way = new MadeWay();
  let last = false;
  for (let minute = 0; minute <= 60; minute += 0.5) {
    last = way.leadsOn(offsetMetres(HERE, eastAt(minute), 0), sogMps, minute * 60_000);
  }
  expect(last).toBe(leads);
});
