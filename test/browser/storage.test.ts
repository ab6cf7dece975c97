// What the page keeps on a real browser's disk, and who of several tabs writes there.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { SampleWaters } from "../made/sampleWaters.ts";
import { VisitedPage } from "./builtPage.ts";
import type {} from "./storagePage/main.ts";

/**
 * Tabs of one browser context share their storage, and the tests open, close and reopen such tabs
 * to see what remains. `opened` gives a tab whose host has been started, and `tile` returns a text
 * that can be compared between tabs. `waters` plays the server: it notes what it was asked for and
 * can be made to fail, which tells a tile read from disk from one that was fetched.
 */
const SURVEY = { source: "bathymetry/v1/survey/area", z: 11, x: 854, y: 721 };
/**
 * The neighbouring tile, which nobody has read when the first tab closes, so it cannot come from
 * what was read before.
 */
const NEXT = { ...SURVEY, x: 853 };

const built = new VisitedPage("storagePage");
const waters = new SampleWaters();

async function opened(): Promise<Page> {
  const page = await built.context.newPage();
  await page.goto(built.served.address);
  // Every tab makes this call, the second one too; the tests check that they share a host all the
  // same.
  await page.evaluate((url) => window.storage.startHost(url), `${waters.origin}/blocks/v1/manifest.json`);
  return page;
}
const tile = (page: Page, key: typeof SURVEY) => page.evaluate((given) => window.storage.tile(given), key);

test("two tabs share one host and its files; when its tab closes, the other's goes on", async () => {
  const first = await opened();
  const read = await tile(first, SURVEY);
  expect(read).toMatch(/^terrain \d+ /);
  const second = await opened();
  // Emptied after the second tab has started, so that only requests for the tile itself would
  // show.
  waters.asked = [];
  expect(await tile(second, SURVEY)).toBe(read);
  expect(waters.asked).toEqual([]);

  const files = await second.evaluate(async () => {
    const root = await navigator.storage.getDirectory();
    const names: string[] = [];
    for await (const name of (await root.getDirectoryHandle("quillomarn-blocks")).keys()) names.push(name);
    return names;
  });
  // The answer is three words, "terrain", a number and a name; index 2 is the name, and a file of
  // that name must be on the disk.
  expect(files).toContain(read.split(" ")[2]);
  await first.close();
  expect(await tile(second, NEXT)).toMatch(/^terrain/);
});

test("a reload without a network finds everything that was read before", async () => {
  const page = await opened();
  const read = await tile(page, SURVEY);
  // The metadata is written behind the blocks.
  await page.waitForTimeout(1000);
  // The network goes away before the new tab opens, so whatever that one shows was stored.
  waters.service.fault = "off";
  await page.close();
  expect(await tile(await opened(), SURVEY)).toBe(read);
});

test("a file that is replaced while somebody reads it is read whole", async () => {
  const page = await opened();
  expect(await page.evaluate(() => window.storage.readWhileWritten(300_000, 40))).toEqual([300_000]);
});

test("a worker draws what the page recorded", async () => {
  const page = await opened();
  const line = await page.evaluate(async () => {
    const t = Date.UTC(2026, 0, 1);
    // Three fixes a second apart, at latitudes 46, 46.001 and 46.002 on one meridian.
    await window.storage.track.putFixes([0, 1, 2].map((i) => ({ t: t + i * 1000, lat: 46 + i / 1000, lon: -30 })));
    return window.storage.trail(t, t + 5000);
  });
  // The line has three numbers for each point, the second being the latitude. The middle fix lies
  // on the straight line between the others and is left out, so two latitudes remain of three.
  expect(line.filter((_, i) => i % 3 === 1)).toEqual([46, 46.002]);
});
