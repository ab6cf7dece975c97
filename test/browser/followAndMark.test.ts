// A mark lives: set on the chart, named, moved, deleted and brought back. And a plan is followed.
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { SLOW_MS } from "./builtPage.ts";
import { servedApplication } from "./servedApplication.ts";

/**
 * Both tests share this application and the single page opened below, and they run in order. The
 * second one therefore starts from the state the first leaves behind, including the mark that was
 * deleted and brought back.
 */
const served = servedApplication({ isCharted: false });

let page: Page;

beforeAll(async () => {
  const context = await served.browser.newContext({ viewport: { width: 1280, height: 720 } });
  // Half of the hook's own limit, so one stuck step fails with its own message before the hook
  // runs out. It covers page and locator actions but not `expect.poll`, which is why the polls
  // below name their own timeout.
  context.setDefaultTimeout(2 * SLOW_MS);
  page = await context.newPage();
  await page.goto(served.application.signedInAddress);
}, 4 * SLOW_MS);

const openMenu = async (name: RegExp) => {
  await page.getByRole("button", { name: "Menu" }).first().click();
  await page.getByRole("button", { name }).click();
};

/**
 * Just the part of the map that these tests call, written by hand. The casts from `Reflect.get`
 * are unchecked, so a method renamed on the real map shows up here when the test runs, not when it
 * is type-checked.
 */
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
    // The listener must be in place before the click and goes away after it. It keeps a geographic
    // position rather than pixels, so the spot stays comparable after the chart has moved.
    map.once("click", ({ lngLat }) => Reflect.set(window, "tapped", lngLat));
  });

/** How far from that spot the map draws the only feature of a layer, in pixels; null: nothing there. */
const drawnFromTap = (layer: string) =>
  page.evaluate((id) => {
    const { map } = Reflect.get(window, "__quillomarn") as { map: PageMap };
    // A layer that does not exist counts the same as one with nothing drawn: both end in null.
    const [found] = map.getLayer(id) ? map.queryRenderedFeatures({ layers: [id] }) : [];
    if (!found) return null;
    // Both positions are projected at the same moment, so a sliding chart shifts them alike. Drawn
    // at (403, 504) with the tap now at (400, 500), the distance is 5.
    const [drawn, tapped] = [map.project(found.geometry.coordinates), map.project(Reflect.get(window, "tapped"))];
    return Math.hypot(drawn.x - tapped.x, drawn.y - tapped.y);
  }, layer);

test(
  "a mark is set from the chart's menu, named, moved, deleted and brought back",
  async () => {
    const away = () => drawnFromTap("user-mark-icon");
    // A precision of -0.7 allows a difference below 10^0.7 / 2, about 2.5 pixels. On a still chart
    // the old spot (300, 400) lies some 141 pixels from the new one (400, 500), so a mark that did
    // not move fails.
    const isWhereTapped = () => expect.poll(away, { timeout: 2 * SLOW_MS }).toBeCloseTo(0, -0.7);
    const gone = () => expect.poll(away, { timeout: 2 * SLOW_MS }).toBeNull();
    await page.getByRole("button", { name: "Menu" }).first().waitFor();
    const addMark = page.getByRole("menuitem", { name: "Add mark here" });
    // The page may still be settling, which closes the menu.
    await expect
      .poll(
        async () => {
          // A right click happens just when the menu is not showing, so an open menu is not
          // clicked away. `isVisible` does not wait; if the menu is not up yet, the next look
          // comes two seconds later.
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
    await noteTap();
    await page.mouse.click(400, 500);
    await isWhereTapped();
    await page.getByRole("button", { name: "Delete" }).click();
    await gone();
    await page.getByRole("button", { name: "Undo" }).first().click();
    // No new tap was noted since the move, so this asks that the mark returns to its moved place
    // and not to where it was first set.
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
    // Text wider than its button makes `scrollWidth` exceed `clientWidth`; the difference is the
    // number of pixels cut off, and 0 means that it fits.
    const beyondPx = () => onPhone.evaluate((button) => button.scrollWidth - button.clientWidth);
    for (const [width, height] of [
      [390, 844],
      [740, 360],
    ] as const) {
      await page.setViewportSize({ width, height });
      await expect.poll(beyondPx, { timeout: SLOW_MS }).toBe(0);
    }
    await page.setViewportSize({ width: 1280, height: 720 });
    await page.getByRole("button", { name: "Stop following" }).click();
    await row.waitFor({ state: "hidden" });
  },
  8 * SLOW_MS,
);
