// A tap on the chart, in a real browser: the card of a spot, and things that lie on each other.
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { BuiltPage, SLOW_MS, UNHURRIED } from "./builtPage.ts";
import type {} from "./spotPage/main.ts";

/**
 * All tests share one page, opened once, so what one leaves behind meets the next: the water's
 * value, the chosen labels and the camera's padding persist. `tapUntil` taps by pixel in a window
 * of 800 by 600, where 400, 300 is the middle and 400, 150 is the place with two things on each
 * other. Results are read from the document and from `window.spotStage`, through which the tests
 * also change the water and move the map.
 */
const built = new BuiltPage([UNHURRIED]);
let page: Page;

beforeAll(async () => {
  await built.start("spotPage");
  page = await (await built.visitor({ viewport: { width: 800, height: 600 } })).newPage();
  await page.goto(built.served.address);
  // The stage is set on the window only when the chart is ready, so no tap comes earlier.
  await page.waitForFunction(() => window.spotStage);
});
afterAll(() => built.stop());

/**
 * This stays undefined unless the markup in the charted name was run, as its error handler sets
 * it.
 */
const ran = () => page.evaluate(() => Reflect.get(window, "ran"));

/** On a busy machine the finger seems to stay down, and that is no tap: then once more. */
async function tapUntil(selector: string, x: number, y: number): Promise<void> {
  // One round taps, waits a twelfth of the whole time and swallows the timeout, so that a count of
  // zero leads to another tap instead of an error.
  const shown = async () => {
    await page.mouse.click(x, y);
    await page
      .locator(selector)
      .first()
      .waitFor({ timeout: SLOW_MS / 12 })
      .catch(() => {});
    return page.locator(selector).count();
  };
  await expect.poll(shown, { timeout: SLOW_MS }).toBeGreaterThan(0);
}

test("the card tells the depth and the bottom; what people named a wreck is a text, and never runs", async () => {
  await tapUntil(".qm-readout .qm-figure", 400, 300);
  const card = page.locator(".qm-readout");
  // The bottom is looked up asynchronously and may come after the depth, so the card is read only
  // once it is there.
  await card.filter({ hasText: "Charted bottom: sand" }).waitFor();
  expect(await card.innerText()).toMatch(/Depth\s*5\.2\s*m/);
  // The names are in a part that opens with its summary.
  await card.locator("summary").click();
  await card.locator(".qm-feat-name", { hasText: "<img" }).waitFor();
  expect([await card.locator("img").count(), await ran()]).toEqual([0, undefined]);

  // Open water that nobody surveyed carries a mark in place of a depth.
  await page.evaluate(() => {
    // The stage reads this object at every request for a depth, so the next tap gets the new value
    // without a reload.
    window.spotStage.water.cm = 2 ** 28 + 400;
  });
  await tapUntil(".qm-readout-verdict", 420, 300);
  expect(await card.innerText()).toContain("No depth data");
  expect(await card.locator(".qm-figure").count()).toBe(0);

  // Outside every chart it tells where there are some.
  await page.evaluate(() => {
    window.spotStage.water.cm = -(2 ** 30) - 1;
  });
  await tapUntil(".qm-readout .qm-link", 440, 300);
  expect(await card.innerText()).toContain("Where the charts are: Menu › Official charts");
  await card.locator(".qm-link").click();
  // Following the link closes the card and runs the function the stage supplied, which sets
  // `listed`.
  expect([await card.isVisible(), await page.evaluate(() => Reflect.get(window, "listed"))]).toEqual([false, true]);
});

test("things on each other spread into buttons: one is chosen, or none, and the markings come back", async () => {
  const items = page.locator(".qm-spider-item");
  const isHidden = () => page.evaluate(() => document.querySelector(".qm-spread-open") !== null);
  await tapUntil(".qm-spider[data-state=open] .qm-spider-item", 400, 150);
  expect([await items.count(), await isHidden()]).toEqual([2, true]);
  const [left, right] = [await items.nth(0).boundingBox(), await items.nth(1).boundingBox()];
  expect(Math.abs((left?.x ?? 0) - (right?.x ?? 0))).toBeGreaterThan(40);
  await page.keyboard.press("Escape");
  // Closing takes a while, during which the buttons are still in the document, so both are polled.
  await expect.poll(async () => [await items.count(), await isHidden()], { timeout: SLOW_MS }).toEqual([0, false]);

  await tapUntil(".qm-spider[data-state=open] .qm-spider-item", 400, 150);
  await items.filter({ hasText: "Rock" }).click();
  // The list is never emptied, so this also says that nothing was chosen earlier, by Escape for
  // instance.
  expect(await page.evaluate(() => window.spotStage.chosen)).toEqual([expect.stringContaining("<img")]);
  expect([await items.count(), await isHidden(), await ran()]).toEqual([0, false, undefined]);
});

test("the label of a spread button breaks between words alone", async () => {
  const lines = await page.evaluate(() => {
    const { callout, chart } = window.spotStage;
    const { lng: lon, lat } = chart.map.getCenter();
    callout.open({ lon, lat }, [{ key: "ship", label: "NORTHUMBERLAND HARRIERS", lon, lat, icon: [], select() {} }]);
    const text = document.querySelector(".qm-spider-label")?.firstChild as Text;
    // Counts the lines a stretch of text takes: each line gives rectangles with a top of its own,
    // and the set keeps every height once.
    const linesOf = (from: number, to: number) => {
      const word = document.createRange();
      word.setStart(text, from);
      word.setEnd(text, to);
      return new Set([...word.getClientRects()].map(({ top }) => top)).size;
    };
    // The first word alone must stand on one line and the whole label on two, so the break is at
    // the space.
    const found = [linesOf(0, text.data.indexOf(" ")), linesOf(0, text.length)];
    callout.close(true);
    return found;
  });
  expect(lines).toEqual([1, 2]);
});

// Each row gives the name, the shift of the centre in pixels, the data sent along with the
// camera's events and the number of buttons left.
test.each([
  ["stay while the camera follows the boat", [10, 10], { follow: true }, 2],
  ["close once that takes their place out of view", [900, 0], { follow: true }, 0],
  ["close as the chart goes anywhere else", [10, 10], {}, 0],
  ["stay where only panels move", [0, 0], {}, 2],
])("spread buttons %s", async (_, by, how, left) => {
  const items = page.locator(".qm-spider-item");
  await tapUntil(".qm-spider[data-state=open] .qm-spider-item", 400, 150);
  await page.evaluate(
    ([[x = 0, y = 0], event]) => {
      const { map } = window.spotStage.chart;
      // What the camera centres in is another part of the chart.
      const padding = { top: 0, right: 0, bottom: 0, left: map.getPadding().left === 0 ? 100 : 0 };
      // The middle of the part beside the padding: with 800 pixels and a padding of 100 it is (800
      // + 100) / 2 = 450. The point now at that pixel becomes the centre there, so a shift of 0, 0
      // changes the padding and leaves the chart where it is.
      const middle = (map.getCanvas().clientWidth + padding.left) / 2;
      map.jumpTo({ center: map.unproject([middle + x, map.getCanvas().clientHeight / 2 + y]), padding }, event);
    },
    [by, how] as const,
  );
  // Buttons on their way out are still in the document and must not be counted as staying.
  expect(await page.locator(".qm-spider:not([data-state=closing]) .qm-spider-item").count()).toBe(left);
  await page.keyboard.press("Escape");
  await expect.poll(() => items.count(), { timeout: SLOW_MS }).toBe(0);
});
