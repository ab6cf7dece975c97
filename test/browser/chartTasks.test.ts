// On one chart: a page that could not start reports it, and a problem of the chart gets its answer. A mark is set, named, moved,
// deleted and brought back. A plan is followed. And on a phone, a name typed with a slip is found, the chart goes there, and
// back leads to the results.
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { AIS_SHARING_KEY } from "../../page/model/ais/aisIngest.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { SLOW_MS } from "./builtPage.ts";
import { openAnewAfterFailure, servedApplication } from "./servedApplication.ts";

const served = servedApplication({ isCharted: false });

let page: Page;

beforeAll(async () => {
  // Starts with the screen of a phone on its side; the later tests set the sizes that they need.
  const context = await served.browser.newContext({ viewport: { width: 844, height: 390 } });
  context.setDefaultTimeout(2 * SLOW_MS);
  page = await context.newPage();
  // Shared, a ship would come back from the service with her name.
  await page.addInitScript((key) => localStorage.setItem(key, "0"), AIS_SHARING_KEY);
}, 4 * SLOW_MS);
// Given as a function because the page exists only once the preparation above has run.
openAnewAfterFailure(served, () => [page]);

test(
  "a page that can't start sends a report; the chart's button sends another, and its answer comes back",
  async () => {
    const { application } = served;
    const lost = "**/assets/mainApp*.js";
    // The page itself loads, but its main script never arrives, so the button pressed below has to
    // work without it.
    await page.route(lost, (route) => route.abort());
    await page.goto(application.signedInAddress);
    await page.getByRole("button", { name: "Send a problem report" }).click();
    await page.getByText("Sent", { exact: true }).waitFor();
    expect(application.backend.command("problems")).toContain("could not start");
    // Must come before the reload, or the script would be refused again.
    await page.unroute(lost);

    await page.reload();
    await page.getByRole("button", { name: "Report a bug with a screenshot" }).click();
    const dialog = page.getByRole("dialog");
    await dialog.getByRole("textbox").fill("No wind is shown");
    await dialog.getByRole("button", { name: "Send" }).click();
    await dialog.getByText("Sent", { exact: true }).waitFor();
    await dialog.getByRole("button", { name: "Close" }).click();
    // This is the second report: the page that couldn't start sent the first.
    application.backend.command("answer 2 Is the masthead unit on?");

    await page.getByRole("button", { name: "Menu" }).click();
    await page.getByRole("button", { name: "Issues" }).click();
    await page.getByRole("button", { name: /No wind is shown/ }).click();
    await page.getByText("Is the masthead unit on?").waitFor();
    await page.getByRole("textbox", { name: "Reply" }).fill("It is now");
    await page.getByRole("button", { name: "Send", exact: true }).click();
    // The reply reaches the database some time after the press, so the table is asked until the
    // row is there.
    await expect
      .poll(() => application.backend.db.get("SELECT body FROM problem_report_messages WHERE author = 'reporter'"), {
        timeout: SLOW_MS,
      })
      .toEqual({ body: "It is now" });
    await page.getByRole("button", { name: "Close" }).first().click();
  },
  10 * SLOW_MS,
);

const openMenu = async (name: RegExp) => {
  await page.getByRole("button", { name: "Menu" }).first().click();
  await page.getByRole("button", { name }).click();
};

interface PageMap {
  getLayer(id: string): unknown;
  queryRenderedFeatures(o: object): { geometry: { coordinates: number[] } }[];
  project(at: unknown): { x: number; y: number };
  once(event: "click", hear: (event: { lngLat: unknown }) => void): void;
}

/** Notes the spot of the next tap: the chart may still be sliding under it. */
const noteTap = () =>
  page.evaluate(() => {
    const { map } = Reflect.get(window, "__quillomarn") as { map: PageMap };
    // Has to be called before the tap, and hears only the next one. It keeps the place on the
    // earth, not the pixel, so it stays right when the chart moves afterwards.
    map.once("click", ({ lngLat }) => Reflect.set(window, "tapped", lngLat));
  });

/** How far from that spot the map draws the only feature of a layer, in pixels; null: nothing there. */
const drawnFromTap = (layer: string) =>
  page.evaluate((id) => {
    const { map } = Reflect.get(window, "__quillomarn") as { map: PageMap };
    const [found] = map.getLayer(id) ? map.queryRenderedFeatures({ layers: [id] }) : [];
    if (!found) return null;
    // Both places are turned into pixels in the same instant, so a chart that is still sliding
    // shifts them alike and adds nothing to the distance.
    const [drawn, tapped] = [map.project(found.geometry.coordinates), map.project(Reflect.get(window, "tapped"))];
    return Math.hypot(drawn.x - tapped.x, drawn.y - tapped.y);
  }, layer);

test(
  "a mark is set from the chart's menu, named, moved, deleted and brought back",
  async () => {
    await page.setViewportSize({ width: 1280, height: 720 });
    const away = () => drawnFromTap("user-mark-icon");
    // A precision of -0.7 allows half of 10 to the power 0.7, which is about 2.5 pixels. While no
    // mark is drawn the distance is null, and the poll goes on.
    const isWhereTapped = () => expect.poll(away, { timeout: 2 * SLOW_MS }).toBeCloseTo(0, -0.7);
    const gone = () => expect.poll(away, { timeout: 2 * SLOW_MS }).toBeNull();
    await page.getByRole("button", { name: "Menu" }).first().waitFor();
    const addMark = page.getByRole("menuitem", { name: "Add mark here" });
    // The page may still be settling, which closes the menu.
    await expect
      .poll(
        async () => {
          // Clicks only when the menu isn't open, as another click could close it again.
          if (!(await addMark.isVisible())) await page.mouse.click(300, 400, { button: "right" });
          return addMark.isVisible();
        },
        { timeout: 2 * SLOW_MS, interval: 2000 },
      )
      .toBe(true);
    await addMark.click();
    await page.getByLabel("Mark name").fill("Good holding");
    await page.getByLabel("Mark name").press("Enter");
    await page.getByRole("button", { name: "Move" }).click();
    await page.getByText("Tap the new spot for Good holding").waitFor();
    // Set up before the click, which it has to hear.
    await noteTap();
    await page.mouse.click(400, 500);
    await isWhereTapped();
    await page.getByRole("button", { name: "Delete" }).click();
    await gone();
    await page.getByRole("button", { name: "Undo" }).first().click();
    // The tapped spot is still the one that the mark was moved to, so this shows that Undo brings
    // it back there and not to where it was first set.
    await isWhereTapped();
    await openMenu(/^Marks/);
    await page.getByRole("button", { name: /Good holding/ }).waitFor();
  },
  8 * SLOW_MS,
);

test(
  "the row over the chart tells the way along a followed plan",
  async () => {
    await openMenu(/^Plans/);
    await page.getByRole("button", { name: "New plan" }).click();
    await page.getByText("Tap the chart or a mark").waitFor();
    // The plan runs 380 pixels to the right and then back to a point just below its start. The
    // points are fixed pairs, so x and y are known to be numbers.
    for (const [x, y] of [
      [120, 600],
      [500, 600],
      [120, 650],
    ] as const) {
      await page.mouse.click(x, y);
    }
    await page.getByRole("button", { name: "Done" }).click();
    await page.getByRole("button", { name: "Follow route" }).click();
    const row = page.locator("[data-ui=route-hud]");
    await expect
      .poll(() => row.innerText(), { timeout: 2 * SLOW_MS })
      .toMatch(/To 2[\s\S]*Bearing[\s\S]*\d{3}°T[\s\S]*Distance[\s\S]*\d (m|NM)[\s\S]*Off track/);
    // On a phone too the arrival at its end is not cut off.
    const onPhone = page.locator(".status-rail-side [data-ui=route-hud] button");
    // How much wider the content is than the button: 380 pixels of text in 350 give 30, and 0
    // means that nothing is cut off.
    const beyondPx = () => onPhone.evaluate((button) => button.scrollWidth - button.clientWidth);
    for (const [width, height] of [
      [390, 844],
      [740, 360],
    ] as const) {
      await page.setViewportSize({ width, height });
      await expect.poll(beyondPx, { timeout: SLOW_MS }).toBe(0);
    }
    // Back to the wide screen, after an upright phone and one on its side.
    await page.setViewportSize({ width: 1280, height: 720 });
    await page.getByRole("button", { name: "Stop following" }).click();
    await row.waitFor({ state: "hidden" });
  },
  8 * SLOW_MS,
);

/** Where on the screen the map shows a place. */
const screenPoint = ({ lon, lat }: { lon: number; lat: number }) =>
  page.evaluate(
    (at) => {
      const { map } = Reflect.get(window, "__quillomarn") as {
        map: { project(at: number[]): { x: number; y: number } };
      };
      const { x, y } = map.project(at);
      // True only if the topmost thing at that point belongs to the map. A place under a card
      // gives false, and so does one outside the window, where no element is found.
      return { x, y, isOnChart: Boolean(document.elementFromPoint(x, y)?.closest("#map")) };
    },
    [lon, lat],
  );

test(
  "a slip still finds the island; the chart goes there, and back leads to the same results",
  async () => {
    await page.setViewportSize({ width: 390, height: 844 });
    await page.getByRole("button", { name: "Search", exact: true }).click();
    const field = page.getByRole("searchbox", { name: "Search" });
    const row = page.getByRole("button", { name: /Skerrow/ });
    // One r is missing, while the row has to show the right name.
    await field.fill("skerow");
    await row.click();

    const card = page.locator(".qm-search-card");
    await card.getByText("Skerrow").waitFor();
    await expect.poll(() => screenPoint(OBJECTS.skerrow), { timeout: SLOW_MS }).toMatchObject({ isOnChart: true });

    await page.keyboard.press("Escape");
    await row.waitFor();
    // Going back must keep the words as they were typed, slip included, and put the card away.
    expect([await field.inputValue(), await card.isVisible()]).toEqual(["skerow", false]);

    await field.fill("46 48.2 n 30 02.5 w");
    await field.press("Enter");
    await card.getByText("46° 48.200′ N 30° 02.500′ W").waitFor();
    // Minutes are sixtieths of a degree, and west is negative, so both parts are subtracted there:
    // 30° 2.5′ W is -30.04167, and 46° 48.2′ N is 46.80333.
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
    // The name is put straight into the service's table. The reports below carry only a number and
    // a position, so the name can't come from them.
    backend.perform(({ db }) =>
      db.run("INSERT INTO vessel_names VALUES (:mmsi, :at, :row)", { ...known, row: JSON.stringify(known) }),
    );
    const report = () => {
      const now = boat.boat.at(Date.now());
      // Always 0.003 degrees north of where the boat is now, about 330 m, so the ship stays near
      // her if she moves.
      const place = { path: "navigation.position", value: { latitude: now.lat + 0.003, longitude: now.lon } };
      const update = { $source: "ais.SIM", timestamp: new Date(now.timeMs).toISOString(), values: [place] };
      boat.signalK.send(now, [{ context: `vessels.urn:mrn:imo:mmsi:${known.mmsi}`, updates: [update] }]);
    };
    // Repeated each second, so that the ship is still being heard when the search looks for her.
    const reporting = setInterval(report, 1000);
    try {
      // Back to the search.
      await page.keyboard.press("Escape");
      await page.getByRole("searchbox", { name: "Search" }).fill("lone star");
      await page.getByRole("button", { name: /LONE STAR/ }).click();
      await page.getByRole("region", { name: "LONE STAR" }).getByText("Own receiver").waitFor();
    } finally {
      // Runs after a failure too; otherwise the reports would go on once the test is over.
      clearInterval(reporting);
    }
  },
  4 * SLOW_MS,
);
