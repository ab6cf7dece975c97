// The depth chart on the page's map, over the sample waters: painted by the workers, and by the page itself.
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { STANDARD } from "../../src/chart/style/palettes.ts";
import { DATUM_M, heightAt, OBJECTS } from "../../standin/data/area.ts";
import { type DataServer, serveData } from "../../standin/data/server.ts";
import { BuiltPage, UNHURRIED } from "./builtPage.ts";
import type {} from "./depthPage/main.ts";

const built = new BuiltPage([UNHURRIED]);
let server: DataServer;
let page: Page;

const { westBay } = OBJECTS;
const HOME = [westBay.lon, westBay.lat] as const;
/** In the bay, in the shallows of its shore, and on the island. */
const PLACES = [HOME, [-29.997, 46.8265], [-29.9765, 46.832]] as const;
/**
 * The zoom test looks here, at the edge of the bay, where depths change within a short distance.
 */
const SHORE = [-29.9812, westBay.lat] as const;
const { deep, land } = STANDARD.day;

beforeAll(async () => {
  server = await serveData();
  await built.start("depthPage");
});
afterAll(async () => {
  await built.stop();
  await server.close();
});

/**
 * The answers come in the order of PLACES, and expectTheBay pairs them by index.
 */
const look = () => page.evaluate((places) => window.depths.look(places), PLACES);

/** Every depth is that of the sea bed below mean water, and the colours are those of the depths. */
async function expectTheBay(): Promise<void> {
  const seen = await look();
  for (const [i, [lon, lat]] of PLACES.entries()) {
    // Heights are metres upwards and depths centimetres downwards, so a bed at -4.2 m is 420 cm
    // deep.
    const depthCm = -100 * heightAt(lon, lat);
    // A depth that is missing becomes NaN, which fails the comparison; 30 cm of difference are
    // allowed.
    if (depthCm > 0) expect(Math.abs((seen[i]?.cm ?? Number.NaN) - depthCm)).toBeLessThan(30);
    else expect(seen[i]?.cm).toBeLessThanOrEqual(0);
  }
  // Only the bay and the island have their colours checked, as the deepest tint and as land. The
  // shallows are checked by depth alone.
  expect([seen[0]?.colour, seen[2]?.colour]).toEqual([deep.join(), land.join()]);
}

// The whole set runs once for each engine, with a new page each time.
describe.each(["cpu", "gpu"] as const)("painted by the %s", (engine) => {
  beforeAll(async () => {
    // Half the scale means a quarter of the pixels to paint: 640 by 480 becomes 320 by 240.
    page = await (await built.visitor({ deviceScaleFactor: 0.5 })).newPage();
    await page.setViewportSize({ width: 640, height: 480 });
    const data = encodeURIComponent(`${server.origin}/blocks/v1/manifest.json`);
    await page.goto(`${built.served.address}?engine=${engine}&at=${HOME.join()}&datum=${DATUM_M}&data=${data}`);
    // Nothing is tested before the layer reports the wanted engine, or a run could measure the
    // other one.
    await page.waitForFunction((name) => window.depths.layer.engine === name, engine);
  });
  // Tests turn, zoom and shift the map, so each starts again from one view with its picture
  // complete.
  beforeEach(async () => {
    await page.evaluate(async (center) => {
      window.depths.map.jumpTo({ center: [...center], zoom: 13.5, bearing: 0 });
      await window.depths.rest();
    }, HOME);
  });

  test("depths and colours are those of the place, at rest, turned and while the map moves", async () => {
    await expectTheBay();
    await page.evaluate(async () => {
      const { map, rest } = window.depths;
      map.jumpTo({ zoom: 13.6, bearing: 40 });
      await rest();
    });
    await expectTheBay();
    // The pan lasts a minute, so after 300 ms the map is surely still moving and the places are
    // still in sight.
    await page.evaluate(() => window.depths.map.panBy([80, 0], { duration: 60_000 }));
    await page.waitForTimeout(300);
    await expectTheBay();
    await page.evaluate(() => window.depths.map.stop());
  });

  test("zoomed in, it is soft and not made of blocks until the next picture comes", async () => {
    // From zoom 13.5 to 16.5 the old picture is stretched eightfold. Visible blocks would show as
    // hard steps between neighbouring pixels.
    const step = await page.evaluate((shore) => window.depths.sharpestStep([...shore], 16.5), SHORE);
    expect(step).toBeLessThan(32);
    await page.evaluate(() => window.depths.rest());
  });

  test("nothing of it is seen while its water is awaited, and all of it after", async () => {
    // The style is taken before awaitStyle and handed back to the test, which needs it to bring
    // the chart back.
    const style = await page.evaluate(() => {
      const { layer } = window.depths;
      const { chartStyle } = layer;
      layer.awaitStyle();
      return chartStyle;
    });
    // Bay, shallows and island must all have one colour, so nothing of the chart tells them apart.
    expect(new Set((await look()).map(({ colour }) => colour)).size).toBe(1);
    await page.evaluate((shown) => shown && window.depths.layer.setStyle(shown), style);
    await expectTheBay();
  });

  test("it stays where memory runs short, and can still be moved", async () => {
    // Only the report of a failed allocation is given; no memory is really used up.
    await page.evaluate(() => window.depths.noteFailure("Array buffer allocation failed"));
    await expectTheBay();
    await page.evaluate(async () => {
      const { map, rest } = window.depths;
      map.jumpTo({ zoom: 12.5 });
      map.panBy([90, 40], { animate: false });
      await rest();
    });
    await expectTheBay();
  });

  test("it comes back after a lost context, and after each of its workers was ended", async () => {
    await page.evaluate(async () => {
      await window.depths.loseContext();
      await window.depths.rest();
    });
    await expectTheBay();
    // The second one holds the tiles of the first.
    for (const [name, zoom] of [
      ["chart", 13],
      ["compute", 12.7],
    ] as const) {
      await page.evaluate(
        async ([ended, z]) => {
          const { map, rest, workers } = window.depths;
          // The zoom changes before the worker is ended. With an unchanged view the old picture
          // could already count as whole, and rest would return without the new worker having done
          // anything.
          map.jumpTo({ zoom: z });
          workers[ended].restart();
          await rest();
        },
        [name, zoom] as const,
      );
      await expectTheBay();
    }
  });
});
