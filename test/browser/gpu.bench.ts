// A whole screen of the sample waters painted by the graphics processor, and by one thread of a worker. Where the browser
// only imitates a graphics processor, the second is the faster one, and the chart is left to the workers.
import { bench, describe } from "vitest";
import { CHART_DATUM, DATUM_M, OBJECTS } from "../../standin/data/area.ts";
import { serveData } from "../../standin/data/server.ts";
import { madeCamera, madeStyle } from "../made/madeFrame.ts";
import { BuiltPage } from "./builtPage.ts";
import type {} from "./gpuPage/main.ts";

const server = await serveData();
const built = new BuiltPage();
await built.start("gpuPage");
const page = await (await built.visitor()).newPage();
await page.goto(built.served.address);
await page.evaluate(
  async ([url, cam, style]) => {
    window.charts.startHost(url);
    await window.gpu.open(await window.charts.open(), cam, style);
  },
  [
    `${server.origin}/blocks/v1/manifest.json`,
    madeCamera({ ...OBJECTS.westBay, width: 1920, height: 1080 }),
    madeStyle({ datum: { z0: DATUM_M, datum: CHART_DATUM } }),
  ] as const,
);

const OPTIONS = { iterations: 5, warmupIterations: 1, time: 0, warmupTime: 0 };

describe("a frame of 1920 x 1080", () => {
  const paint = (isNew: boolean) => page.evaluate((anew) => void window.gpu.real?.paint(anew), isNew);
  bench("painted by the graphics processor from new depths", () => paint(true), OPTIONS);
  bench("painted again", () => paint(false), OPTIONS);
  bench("painted by one thread", () => page.evaluate(() => void window.gpu.real?.paintByRule()), OPTIONS);
});
