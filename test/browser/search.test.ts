// The search on a phone: a name typed with a slip, the chart at the place, and the way back to the results.
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { AIS_SHARING_KEY } from "../../page/model/ais/aisIngest.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { SLOW_MS } from "./builtPage.ts";
import { phonePage, servedApplication } from "./servedApplication.ts";

/**
 * Tries the search on one phone page that both tests share. The first finds an island despite a
 * slip, returns to the results and then goes to a typed position; the second starts from the card
 * left open there and looks for a ship. Nothing charted is needed, as the tests ask only where the
 * map stands and what the cards say.
 */
const served = servedApplication({ isCharted: false });

let page: Page;

beforeAll(async () => {
  page = await phonePage(served.browser);
  // Shared, a ship would come back from the service with her name.
  await page.addInitScript((key) => localStorage.setItem(key, "0"), AIS_SHARING_KEY);
  await page.goto(served.application.signedInAddress);
}, 4 * SLOW_MS);

/** Where on the screen the map shows a place. */
const screenPoint = ({ lon, lat }: { lon: number; lat: number }) =>
  page.evaluate(
    (at) => {
      const { map } = Reflect.get(window, "__quillomarn") as {
        map: { project(at: number[]): { x: number; y: number } };
      };
      const { x, y } = map.project(at);
      // Off the screen there is no element at the point, and under a card it is one outside the
      // map; both give false. True thus means that the place is in view and uncovered.
      return { x, y, isOnChart: Boolean(document.elementFromPoint(x, y)?.closest("#map")) };
    },
    [lon, lat],
  );

test(
  "a slip still finds the island; the chart goes there, and back leads to the same results",
  async () => {
    await page.getByRole("button", { name: "Search" }).click();
    const field = page.getByRole("searchbox", { name: "Search" });
    const row = page.getByRole("button", { name: /Skerrow/ });
    await field.fill("skerow");
    await row.click();

    const card = page.locator(".qm-search-card");
    await card.getByText("Skerrow").waitFor();
    // Asked repeatedly, since the chart needs time to get there after the card has opened.
    await expect.poll(() => screenPoint(OBJECTS.skerrow), { timeout: SLOW_MS }).toMatchObject({ isOnChart: true });

    await page.keyboard.press("Escape");
    await row.waitFor();
    expect([await field.inputValue(), await card.isVisible()]).toEqual(["skerow", false]);

    await field.fill("46 48.2 n 30 02.5 w");
    await field.press("Enter");
    await card.getByText("46° 48.200′ N 30° 02.500′ W").waitFor();
    // Minutes are sixtieths of a degree and west is negative: 46° 48.2′ N becomes about 46.8033,
    // and 30° 02.5′ W about -30.0417.
    const typed = { lat: 46 + 48.2 / 60, lon: -30 - 2.5 / 60 };
    await expect.poll(() => screenPoint(typed), { timeout: SLOW_MS }).toMatchObject({ isOnChart: true });
  },
  4 * SLOW_MS,
);

test(
  "a ship that nobody but the boat's own receiver hears is found by the name that she told others before",
  async () => {
    const { backend, boat } = served.application;
    const known = { mmsi: 299_000_888, name: "LONE STAR", at: Date.now() };
    backend.perform(({ db }) =>
      db.run("INSERT INTO vessel_names VALUES (:mmsi, :at, :row)", { ...known, row: JSON.stringify(known) }),
    );
    const report = () => {
      const now = boat.boat.at(Date.now());
      // The ship lies 0.003 degrees north of the boat, about a third of a kilometre. Only her
      // position is sent, never her name, so the name has to come from the row stored above.
      const place = { path: "navigation.position", value: { latitude: now.lat + 0.003, longitude: now.lon } };
      const update = { $source: "ais.SIM", timestamp: new Date(now.timeMs).toISOString(), values: [place] };
      boat.signalK.send(now, [{ context: `vessels.urn:mrn:imo:mmsi:${known.mmsi}`, updates: [update] }]);
    };
    // Reports go on each second with a new time and place, so she stays fresh beside the moving
    // boat while the search runs.
    const reporting = setInterval(report, 1000);
    try {
      // Back to the search.
      await page.keyboard.press("Escape");
      await page.getByRole("searchbox", { name: "Search" }).fill("lone star");
      await page.getByRole("button", { name: /LONE STAR/ }).click();
      await page.getByRole("region", { name: "LONE STAR" }).getByText("Own receiver").waitFor();
    } finally {
      // Stops the reports even when a step fails; the timer would otherwise go on sending after
      // the test.
      clearInterval(reporting);
    }
  },
  4 * SLOW_MS,
);
