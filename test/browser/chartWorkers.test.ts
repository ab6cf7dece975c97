// The chart worker with its own workers, which only a browser can start.
import { afterAll, beforeAll, expect, test } from "vitest";
import { OBJECTS } from "../../standin/data/area.ts";
import { type DataServer, serveData } from "../../standin/data/server.ts";
import { madeCamera, madeStyle } from "../made/madeFrame.ts";
import { BuiltPage, UNHURRIED } from "./builtPage.ts";
import type {} from "./chartPage/main.ts";

/**
 * One browser for the file, started and stopped by the hooks below.
 */
const built = new BuiltPage([UNHURRIED]);
let server: DataServer;
// The manifest address given to the page is made from this server's origin, so the server is up
// before the page is built.
beforeAll(async () => {
  server = await serveData();
  await built.start("chartPage");
});
afterAll(async () => {
  await built.stop();
  await server.close();
});

test("several workers decode the tiles and paint the picture that one thread paints", async () => {
  const page = await (await built.visitor()).newPage();
  await page.goto(built.served.address);
  const cam = madeCamera({ ...OBJECTS.westBay, width: 900, height: 600, bearing: 10 });
  // The function runs in the page and sees nothing of this file: address, camera and style go in
  // as arguments.
  const result = await page.evaluate(
    async ([url, view, style]) => {
      window.charts.startHost(url);
      const workers = await window.charts.open();
      const { failed } = await window.charts.workers(workers).draw("image", view, style, 0);
      return { failed, shares: await window.charts.compare(workers) };
    },
    [`${server.origin}/blocks/v1/manifest.json`, cam, madeStyle()] as const,
  );
  // No tile may fail and the first share must be exactly 1. The second may lie less than 0.05 from
  // 0.42, so 0.45 passes and 0.48 does not.
  expect(result).toEqual({ failed: 0, shares: [1, expect.closeTo(0.42, 1)] });
});
