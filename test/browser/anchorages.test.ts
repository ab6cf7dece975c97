// The compute worker in a real browser: its image of good anchorages, read as the page shows it.
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { cellIndexAt, type LatLon } from "../../src/geo.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { AnchoragePage, viewOf } from "./anchorages.ts";

/**
 * Has the page make one heat map, decodes the image there, and looks up the opacity of the cell
 * under each known place. A single page serves the file, opened before the tests and closed after
 * them.
 */
const anchorages = new AnchoragePage();
let page: Page;

beforeAll(async () => {
  page = await anchorages.open();
});
afterAll(() => anchorages.close());

test("West Bay is good; its rock, the ledge, the wreck and the cable are not", async () => {
  const view = viewOf({ lon: -29.98, lat: 46.8 }, [16_000, 10_000]);
  const image = await page.evaluate(async (request) => {
    const { heatImage } = await window.anchorages.heatMap(request);
    const bitmap = await createImageBitmap(new Blob([heatImage], { type: "image/png" }));
    const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
    const context = canvas.getContext("2d");
    context?.drawImage(bitmap, 0, 0);
    // Pixels come as four bytes each, so indexes 3, 7, 11 and so on are the alpha values. Only
    // these travel back from the browser, one number for each pixel, row by row.
    return {
      width: bitmap.width,
      height: bitmap.height,
      alpha: [...(context?.getImageData(0, 0, bitmap.width, bitmap.height).data ?? [])].filter((_, i) => i % 4 === 3),
    };
  }, view);
  // One pixel for each cell of the grid: the lookup below uses a cell's index as a pixel's.
  expect([image.width, image.height]).toEqual([view.grid.width, view.grid.height]);
  // Only full opacity counts as good; a half-transparent cell does not.
  const isGood = ({ lon, lat }: LatLon) => image.alpha[cellIndexAt(view.grid, lon, lat)] === 255;
  const cable = { lon: -29.915, lat: 46.7975 };
  const { westBay, tarRock, theLedge, wreck, hollinIsland } = OBJECTS;
  expect([westBay, tarRock, theLedge, wreck, cable, hollinIsland].map(isGood)).toEqual([
    true,
    false,
    false,
    false,
    false,
    false,
  ]);
});
