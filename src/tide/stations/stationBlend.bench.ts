// What a tide near the stations costs: each new water distance is a search, a blend of known ones a look at the table.
import { bench, describe } from "vitest";
import { stationBlend } from "./stationBlend.ts";
import { noaaCovers } from "./stationCover.ts";
import { stations } from "./stationTable.ts";
import { excessField, keepFields } from "./waterDistance.ts";

const table = stations();
let next = 0;

describe("near the stations", () => {
  bench("a new water distance", () => {
    keepFields(0);
    next = (next + 17) % table.length;
    const [, lat = 0, lon = 0] = table[next] ?? [];
    excessField(lon, lat);
    keepFields(128);
  });
  bench("a blend with all water distances known", () => {
    stationBlend(-122.45, 37.82);
  });
  bench("far from every station, to know it", () => {
    noaaCovers(10, 54);
  });
});
