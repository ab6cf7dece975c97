// A plan made on the chart with a finger: it stands after a reload, and the account's other device has it.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { SLOW_MS } from "../builtPage.ts";
import { type Served, setCharted } from "../servedApplication.ts";
import type { Phones } from "./phones.ts";

/**
 * Both tests drive the first phone through its menu and then ask the map itself what it has drawn,
 * in pixels or in degrees. The first makes a plan by touch, changes it, puts it away and looks for
 * it on the second phone and after a reload. Before that reload it switches the application to a
 * charted sea, which the second test needs for its way round the island, so their order matters.
 * The second phone is closed in between and cannot be used afterwards.
 */
async function openPlans(device: Page): Promise<void> {
  await device.getByRole("button", { name: "Menu" }).first().click();
  await device.getByRole("button", { name: /^Plans/ }).click();
}

/** The waypoints that the map draws, by their numbers, in whole pixels. */
const drawnStops = (page: Page) =>
  page.evaluate(() => {
    const { map } = Reflect.get(window, "__quillomarn") as {
      map: {
        queryRenderedFeatures(o: object): { properties: { i: number }; geometry: { coordinates: number[] } }[];
        project(at: number[]): { x: number; y: number };
      };
    };
    const found = map.queryRenderedFeatures({ layers: ["route-waypoints"] });
    // The map may return one waypoint several times, once for each tile that holds it. Keyed by
    // number, each stays once.
    const places = new Map(found.map(({ properties, geometry }) => [properties.i, map.project(geometry.coordinates)]));
    // The map's own order is that of drawing, so they are put in the order of the plan before they
    // are compared.
    return [...places].sort(([a], [b]) => a - b).map(([, { x, y }]) => [Math.round(x), Math.round(y)]);
  });

/** Within 2.5 pixels: a finger is not finer. */
const near = (x: number, y: number) => [expect.closeTo(x, -0.7), expect.closeTo(y, -0.7)];

/**
 * Both points lie at 46.83 degrees north, so the straight leg between them runs due east across
 * the island. Only a way that bends south round the cape reaches below 46.8.
 */
const ACROSS_THE_ISLAND = `<gpx version="1.1" xmlns="http://www.topografix.com/GPX/1/1"><rte><name>Round Hollin</name>
  <rtept lat="46.83" lon="-30.05"/><rtept lat="46.83" lon="-29.88"/></rte></gpx>`;

/** The southernmost latitude to which the drawn legs lead. */
const drawnSouth = (page: Page) =>
  page.evaluate(() => {
    const { map } = Reflect.get(window, "__quillomarn") as {
      map: { queryRenderedFeatures(o: object): { geometry: { coordinates: [number, number][] } }[] };
    };
    const legs = map.queryRenderedFeatures({ layers: ["route-leg"] });
    // All numbers of the legs are thrown together, and the positive ones are the latitudes,
    // because longitudes here are negative: of -30.05 and 46.83 the second stays. This holds only
    // north of the equator and west of Greenwich. With no leg drawn the result is Infinity, which
    // fails the comparison, so the poll goes on.
    return Math.min(...legs.flatMap(({ geometry }) => geometry.coordinates.flat(2).filter((value) => value > 0)));
  });

/** Leaves the page with a chart of the depths. */
export function testPlan(served: Served, phones: () => Phones): void {
  test(
    "taps and a drag make a plan, which outlives a reload and comes to another device",
    async () => {
      const { page, other } = phones();
      await openPlans(page);
      await page.getByRole("button", { name: "New plan" }).click();
      await page.getByText("Tap the chart or a mark to add the first waypoint").waitFor();
      // Each waypoint must be drawn before the next tap, which keeps the taps apart and their
      // order certain.
      for (const [i, x] of [100, 200, 280].entries()) {
        await page.touchscreen.tap(x, 300);
        await expect.poll(async () => (await drawnStops(page)).length, { timeout: SLOW_MS }).toBe(i + 1);
      }

      // Playwright's touchscreen is used for taps; a drag is sent step by step through the
      // browser's own protocol.
      const fingers = await page.context().newCDPSession(page);
      // The finger stays at x 200 and moves only up or down. Without y the list of points is
      // empty, as the end of a touch requires.
      const touch = (type: "touchStart" | "touchMove" | "touchEnd", y?: number) =>
        fingers.send("Input.dispatchTouchEvent", { type, touchPoints: y === undefined ? [] : [{ x: 200, y }] });
      // It starts on the second waypoint, at 200, 300, and takes it 100 pixels down in three
      // steps. Undo must bring back that one change.
      await touch("touchStart", 300);
      for (const y of [320, 360, 400]) await touch("touchMove", y);
      await touch("touchEnd");
      // The chart stood still under the finger.
      const moved = [near(100, 300), near(200, 400), near(280, 300)];
      await expect.poll(() => drawnStops(page), { timeout: SLOW_MS }).toEqual(moved);
      await page.getByRole("button", { name: "Undo" }).first().click();
      await expect.poll(async () => (await drawnStops(page))[1], { timeout: SLOW_MS }).toEqual(near(200, 300));

      await page.getByRole("button", { name: "Done" }).click();
      await page.getByLabel("Plan name").fill("To the bay");
      await page.getByLabel("Plan name").press("Enter");
      // It stays on the whole chart, under its name, until it is put away.
      await page.getByRole("button", { name: "Close" }).click();
      const banner = page.getByRole("button", { name: "Plan: To the bay" });
      await banner.waitFor();
      expect(await drawnStops(page)).toHaveLength(3);
      await banner.click();
      await page.getByLabel("Plan name").waitFor();
      // One Close left the plan on the chart before. After these two no waypoint may be drawn.
      await page.getByRole("button", { name: "Close" }).click();
      await page.getByRole("button", { name: "Close" }).click();
      await expect.poll(() => drawnStops(page), { timeout: SLOW_MS }).toEqual([]);
      // The other phone is not reloaded: the plan must reach it while it is open.
      await openPlans(other);
      await other.getByRole("button", { name: /^To the bay\s*3 waypoints/ }).waitFor();
      // The next test needs an island.
      setCharted(served.application, true);
      // The plan must come back after this from what was kept, and the page starts anew with the
      // charted sea.
      await page.reload();
      await openPlans(page);
      await page.getByRole("button", { name: /^To the bay\s*3 waypoints/ }).waitFor();
      // Its chart would be drawn on beside the other.
      await other.context().close();
    },
    6 * SLOW_MS,
  );

  test(
    "a way round an island is found and drawn",
    async () => {
      const { page } = phones();
      await openPlans(page);
      // The file is handed over from memory, so none has to lie on the disk.
      const buffer = Buffer.from(ACROSS_THE_ISLAND);
      await page
        .getByLabel("Open a GPX file")
        .setInputFiles({ name: "a.gpx", mimeType: "application/gpx+xml", buffer });
      await page.getByRole("button", { name: /^Round Hollin/ }).click();
      await page.getByRole("button", { name: "Auto route" }).click();
      // The plan was given no draft, so the route is worked out for an assumed one, and the page
      // has to say so.
      await page.getByText("Routed for 1.8 m draft (assumed).").waitFor();
      // Its south cape lies at 46.8 degrees.
      await expect.poll(() => drawnSouth(page), { timeout: SLOW_MS }).toBeLessThan(46.8);
      await page.getByRole("button", { name: "Close" }).click();
    },
    6 * SLOW_MS,
  );
}
