// An area saved on the chart, and the chart there without the data service.
import type { GeoJSONSource, Map as MapRenderer } from "maplibre-gl";
import { expect, test } from "vitest";
import { OBJECTS } from "../../../standin/data/area.ts";
import { SLOW_MS } from "../builtPage.ts";
import type { Served } from "../servedApplication.ts";
import type { Phones } from "./phones.ts";

/** Of the outline that shows what will be saved: how far it stands below the readouts, and how high it is. */
async function outlinePx(): Promise<{ below: number; high: number } | undefined> {
  // Playwright sends this function to the page as text, so it can use only what it declares itself
  // and the browser's globals; the imported types are gone by then.
  const { map } = Reflect.get(window, "__quillomarn") as { map: MapRenderer };
  const outline = await map.getSource<GeoJSONSource>("save-area-src")?.getData();
  // Nothing can be measured while the outline is not on the map. isClear takes undefined as two
  // zeros, which fail both its conditions, so its poll asks again.
  if (outline?.type !== "Feature" || outline.geometry.type !== "Polygon") return undefined;
  const ys = outline.geometry.coordinates.flat().map(([lon = 0, lat = 0]) => map.project([lon, lat]).y);
  const readouts = document.querySelector(".qm-hud")?.getBoundingClientRect();
  // Pixels count downwards, so the smallest y is the top edge. With readouts that end at 90 and an
  // outline from 110 to 300, below is 20 and high is 190.
  return readouts && { below: Math.min(...ys) - readouts.bottom, high: Math.max(...ys) - Math.min(...ys) };
}

/** Ends the data service. */
export function testSavedArea(served: Served, phones: () => Phones): void {
  test(
    "a saved area has its depths and tide after a reload without the data service",
    async () => {
      const { page } = phones();
      await page.setViewportSize({ width: 740, height: 360 });
      await page.evaluate(({ lon, lat }) => {
        const { map } = Reflect.get(window, "__quillomarn") as { map: MapRenderer };
        // jumpTo alone is no drag, so the page is told of one before the map moves.
        map.fire("dragstart");
        map.jumpTo({ center: [lon, lat], zoom: 14 });
      }, OBJECTS.westBay);
      await page.getByRole("button", { name: "Menu" }).click();
      await page.getByRole("button", { name: "Charts offline" }).click();
      await page.getByRole("button", { name: "Save an area" }).click();
      // The outline has to be wholly under the readouts and higher than a third of the 360 px
      // screen, which is 120 px.
      const isClear = async () => {
        const { below = 0, high = 0 } = (await page.evaluate(outlinePx)) ?? {};
        return below > 0 && high > 360 / 3;
      };
      await expect.poll(isClear, { timeout: SLOW_MS }).toBe(true);
      await page.getByRole("button", { name: "Save", exact: true }).click();
      await page.getByText("all on this device").waitFor();

      // Closed only once the page says that all is on the device; closed earlier, the save could
      // be cut short. It is not started again here, so whatever runs later has to do without it.
      await served.application.data.close();
      await page.reload();
      const depth = page.getByText("derived from chart + current tide");
      await expect
        .poll(
          async () => {
            // The card that opens lies there, with its buttons.
            if (!(await page.locator(".qm-readout").isVisible())) await page.mouse.click(300, 200);
            // A tap is made only while no readout is open, so the next round, two seconds later,
            // does not tap into a card that has just come up.
            return depth.isVisible();
          },
          { timeout: 2 * SLOW_MS, interval: 2000 },
        )
        .toBe(true);
    },
    10 * SLOW_MS,
  );
}
