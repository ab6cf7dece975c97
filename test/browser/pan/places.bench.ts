// A pan of the whole application over 5,000 places: the page's own script in its longest frame.
import { randomUUID } from "node:crypto";
import type { Map as MapRenderer } from "maplibre-gl";
import { bench, describe } from "vitest";
import { LocalApplication } from "../../../scripts/localApplication.ts";
import { readyBrowser } from "../../../scripts/readyBrowser.ts";
import { placeCellAt } from "../../../src/places/placeCells.ts";
import { OBJECTS } from "../../../standin/data/area.ts";
import { madeFolder } from "../../made/madeFolder.ts";
import { SLOW_MS } from "../builtPage.ts";
import { scriptTimes } from "./scriptTimes.ts";

/**
 * The places are written into the backend's database before the browser starts, so the page finds
 * them at its first load. Once its chart holds them all and has settled, the same stretch is
 * panned to and fro under a trace, and the longest task of each pan is kept. The figures are
 * printed at the end, where the browser and the application are closed too.
 */
const PLACES = 5000;
const IN_A_ROW = 100;
const SETTLE_MS = 10_000;

const application = await LocalApplication.start({ folder: madeFolder() });
const { db } = application.backend;
const { lon: middle, lat: centre } = OBJECTS.westBay;
db.transact(() => {
  for (let i = 0; i < PLACES; i += 1) {
    // A grid of 100 columns and 50 rows about the bay. Place 250 falls in column 50 and row 2: on
    // the middle longitude, and 23 rows or 0.0115 degrees south of the centre.
    const lon = middle + ((i % IN_A_ROW) - IN_A_ROW / 2) * 0.0006;
    const lat = centre + (Math.floor(i / IN_A_ROW) - PLACES / IN_A_ROW / 2) * 0.0005;
    // The cell is worked out from the same longitude and latitude as the row holds, and must
    // change with them.
    db.run(
      `INSERT INTO places (id, kind, name, lon, lat, cell, description, source, status, at)
      VALUES (:id, 'anchorage', :name, :lon, :lat, :cell, 'Sand', 'quillomarn', 'live', 1)`,
      { id: randomUUID(), name: `Cove ${i}`, lon, lat, cell: placeCellAt(lon, lat) },
    );
  }
});
const browser = await readyBrowser();
const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
context.setDefaultTimeout(4 * SLOW_MS);
// The loader of this file calls it in each function that has a name.
await context.addInitScript({ content: "globalThis.__name = (named) => named" });
const page = await context.newPage();
await page.goto(application.signedInAddress);
await page.waitForFunction((least) => {
  const chart = Reflect.get(window, "__quillomarn") as { map: MapRenderer } | undefined;
  // Until the application has made this layer the answer is no, and the source is not asked for
  // its features.
  if (!chart?.map.getLayer("destination-anchorage")) return false;
  return chart.map.querySourceFeatures("destination-src").length >= least;
}, PLACES);
// What the page does after its start is over.
await page.waitForTimeout(SETTLE_MS);

const pan = (px: number) =>
  page.evaluate(
    (x) =>
      new Promise<void>((resolve) => {
        const { map } = Reflect.get(window, "__quillomarn") as { map: MapRenderer };
        // So that the chart no longer follows the boat.
        map.fire("dragstart");
        map.once("moveend", () => resolve());
        map.panBy([x, 0], { duration: 3000, easing: (part) => part });
      }),
    px,
  );

describe(`${PLACES} places in view`, () => {
  const longest: number[] = [];
  let px = 600;
  bench(
    "a pan of three seconds",
    async () => {
      // The direction turns with each pan, so the chart swings over one stretch and does not
      // wander off the places.
      px = -px;
      await browser.startTracing(page, { categories: ["toplevel", "devtools.timeline"] });
      await pan(px);
      longest.push(scriptTimes(await browser.stopTracing())[0] ?? 0);
    },
    {
      ...{ iterations: 4, time: 0, warmupIterations: 1, warmupTime: 0 },
      async teardown(_task, mode) {
        // The teardown also runs after the warm-up, when the browser is still needed.
        if (mode !== "run") return;
        console.log(`own script in the longest frame: ${longest.map((ms) => ms.toFixed(1)).join(", ")} ms`);
        await browser.close();
        await application.close();
      },
    },
  );
});
