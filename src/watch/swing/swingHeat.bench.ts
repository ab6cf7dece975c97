// An evening at anchor, one position a second, said once a minute.
import { bench, describe } from "vitest";
import { localDestination, metresFrom } from "../../geo.ts";
import { hexKey, hexOf, hexOfKey, packHexes } from "./hexGrid.ts";
import { SwingHeat } from "./swingHeat.ts";

const ANCHOR = { lat: 50, lon: -1, radiusM: 75, setAt: 0 };
const EVENING_S = 2 * 3600;
/**
 * The distance stays at 60 m, well within the reach of 3 × 75 m, so each position counts.
 */
const fixes = Array.from({ length: EVENING_S }, (_, s) => ({
  t: s * 1000,
  ...localDestination(ANCHOR.lat, ANCHOR.lon, 60, 180 + 70 * Math.sin(s / 150) + s / 200),
  acc: 4,
}));

describe("where the boat lay", () => {
  bench("added up as she swings", () => {
    const heat = new SwingHeat();
    heat.setAnchor(ANCHOR);
    for (const fix of fixes) {
      heat.fix("own", fix);
      // Asked after every position, but packed only when a minute has passed since the last time.
      heat.take(fix.t);
    }
  });

  bench("worked out from all positions each time", () => {
    // Each of the 120 rounds starts again from the first position, 435,600 visits in all against
    // 7,200 positions added once above.
    for (let end = 60; end <= EVENING_S; end += 60) {
      const cells = new Map<number, number>();
      for (let i = 0; i < end; i += 1) {
        const fix = fixes[i];
        const key = fix && hexKey(hexOf(...metresFrom(ANCHOR, fix), 1));
        if (key !== undefined) cells.set(key, (cells.get(key) ?? 0) + 1000);
      }
      packHexes(Array.from(cells, ([key, ms]) => ({ ...hexOfKey(key), ms })));
    }
  });
});
