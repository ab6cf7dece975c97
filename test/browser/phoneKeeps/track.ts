// The boat sails a little: her track is listed, named, shown, shared with somebody who has no account, and deleted.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { HachureLayer } from "../../../page/chart/relief/hachureLayer.ts";
import { SAFETY_READ_KEY } from "../../../page/notices/safetyNotice.ts";
import { SLOW_MS } from "../builtPage.ts";
import { KEEPS_PAGE, phonePage, type Served, setCharted } from "../servedApplication.ts";
import type { Phones } from "./phones.ts";

/** How many lines of that layer the map draws. */
const drawnLines = (page: Page, layer: string) =>
  page.evaluate((id) => {
    const { map } = Reflect.get(window, "__quillomarn") as {
      map: { queryRenderedFeatures(o: object): readonly unknown[] };
    };
    return map.queryRenderedFeatures({ layers: [id] }).length;
  }, layer);

const hasHills = (page: Page) =>
  page.evaluate(() => (Reflect.get(window, "__quillomarn") as { hachures: HachureLayer }).hachures.isSettled);

/** What the pages of that address keep in the browser. */
const kept = (page: Page) =>
  page.evaluate(async () => {
    const names = [...Object.keys(localStorage), ...(await caches.keys())];
    for (const { name } of await indexedDB.databases()) names.push(String(name));
    for await (const name of (await navigator.storage.getDirectory()).keys()) names.push(name);
    return names;
  });

export function testTrack(served: Served, phones: () => Phones): void {
  test(
    "a track is recorded, named, shown, shared and deleted",
    async () => {
      const { page, other } = phones();
      await page.getByRole("button", { name: "Menu" }).first().click();
      await page.getByRole("button", { name: /^Saved tracks/ }).click();
      await page.getByRole("button", { name: "Start a track" }).click();
      await page.getByText(/^Recording since/).waitFor();
      served.application.boat.command("sail 90 8");
      // Her way is drawn as she sails.
      await expect.poll(() => drawnLines(page, "vessel-trail-tail"), { timeout: 2 * SLOW_MS }).toBeGreaterThan(0);
      await page.getByRole("button", { name: "End the track" }).click();
      // The charts rest again.
      served.application.boat.command("anchor");
      await page.getByRole("button", { name: "Start a track" }).waitFor();

      await page.locator(".qm-item .qm-menu-row").click();
      await expect.poll(() => drawnLines(page, "viewed-track"), { timeout: 2 * SLOW_MS }).toBeGreaterThan(0);
      await page.getByLabel("Track name").fill("To the bay");
      await page.getByLabel("Track name").press("Enter");
      await page.getByRole("heading", { name: "To the bay" }).waitFor();

      await page.getByRole("button", { name: "Share a link" }).click();

      // It can be stopped from the account's other devices, which were on before there was a link.
      await other.getByRole("button", { name: "Menu" }).first().click();
      await other.getByRole("button", { name: /^Saved tracks/ }).click();
      await other.getByRole("button", { name: /^To the bay/ }).click();
      await other.getByRole("button", { name: "Stop", exact: true }).waitFor();
      // Nobody is sent a link there that was stopped here.
      await page.getByRole("button", { name: "Stop", exact: true }).click();
      await other.getByRole("button", { name: "Share a link" }).waitFor();
      await page.getByRole("button", { name: "Share a link" }).click();
      const address = await page.getByLabel("Track links").inputValue();
      await expect.poll(() => other.getByLabel("Track links").inputValue()).toBe(address);
      // Without a connection too.
      await other.context().setOffline(true);
      await other.getByRole("button", { name: "Menu" }).first().click();
      await other.getByRole("button", { name: /^Sharing/ }).click();
      await other.getByRole("button", { name: "Stop: To the bay" }).waitFor();
      await other.context().setOffline(false);

      // Her page has hills, and might keep itself.
      setCharted(served.application, true);
      const guest = await phonePage(served.browser, KEEPS_PAGE);
      await guest.goto(address);
      await guest.getByRole("heading", { name: "To the bay" }).waitFor();
      await guest.locator("canvas").first().waitFor();
      await expect.poll(() => hasHills(guest), { timeout: 4 * SLOW_MS }).toBe(true);
      await expect.poll(() => drawnLines(guest, "viewed-track")).toBeGreaterThan(0);

      await page.getByRole("button", { name: "Delete" }).click();
      await page.getByText("To the bay deleted").waitFor();
      await page.getByText(/^No tracks yet/).waitFor();
      const whenSeenAgain = async () => {
        await guest.evaluate(() => document.dispatchEvent(new Event("visibilitychange")));
        return guest.locator("main").innerText();
      };
      await expect.poll(whenSeenAgain, { timeout: SLOW_MS }).toMatch(/no longer shared/);
      await expect.poll(() => drawnLines(guest, "viewed-track"), { timeout: SLOW_MS }).toBe(0);
      // Whoever opens a link did not ask for anything to stay on his device. The notice is put away by the browser made ready.
      expect((await kept(guest)).filter((name) => name !== SAFETY_READ_KEY)).toEqual([]);
      await guest.context().close();
      setCharted(served.application, false);
      for (const phone of [page, other]) await phone.getByRole("button", { name: "Close" }).click();
    },
    15 * SLOW_MS,
  );
}
