// From the page's request to its heat map, for a view of 1920 x 1080 on West Bay at zoom 13.
import { bench, describe } from "vitest";
import { OBJECTS } from "../../standin/data/area.ts";
import { AnchoragePage, viewOf } from "./anchorages.ts";

/**
 * Opens one browser for the whole run, makes a first heat map outside the measurements, and then
 * times three cases: tiles dropped, view moved, view unchanged. Each run overwrites the stages
 * kept under its name, so the closing table shows the last run of each.
 */
const anchorages = new AnchoragePage();
const page = await anchorages.open();
const SIZE = [12_600, 7100] as const;

let pans = 0;
const stages = new Map<string, Readonly<Record<string, number>>>();

async function heatMap(name: string, { drop = false, pan = true } = {}): Promise<void> {
  if (pan) pans += 1;
  const { lon, lat } = OBJECTS.westBay;
  // Each pan shifts the view by 0.0001 degrees of longitude and starts over after 50: pan 49 lies
  // 0.0049 degrees east, pan 50 at the bay itself. Without a pan the previous view is asked for
  // again.
  const request = viewOf({ lon: lon + (pans % 50) * 1e-4, lat }, SIZE);
  const { ms, ...read } = await page.evaluate(
    async ({ view, isCold }) => {
      if (isCold) window.anchorages.post({ type: "debug-drop-tiles" });
      const { ms, stages } = await window.anchorages.heatMap(view);
      return { ms, stages };
    },
    { view: request, isCold: drop },
  );
  stages.set(name, { ms, ...read.stages });
}

await heatMap("first");

describe("heat map of a view", () => {
  const options = { iterations: 7, time: 0, warmupIterations: 1, warmupTime: 0 };
  bench("tiles from disk", () => heatMap("tiles from disk", { drop: true }), options);
  bench("a panned view", () => heatMap("a panned view"), options);
  bench("the same view", () => heatMap("the same view", { pan: false }), {
    ...options,
    // The last one closes the browser: hooks do not run here.
    async teardown(_task, mode) {
      // Teardown also follows the warm-up, when the browser is still needed.
      if (mode !== "run") return;
      console.table(Object.fromEntries(stages));
      await anchorages.close();
    },
  });
});
