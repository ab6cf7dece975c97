// A photo of 12 megapixels, made ready for sending: how long the page stands still meanwhile.
import { bench, describe } from "vitest";
import { BuiltPage } from "./builtPage.ts";
import type {} from "./imagePage/main.ts";

const built = new BuiltPage();
await built.start("imagePage");
const page = await (await built.visitor()).newPage();
await page.goto(built.served.address);
// 4000 by 3000 are the 12 million pixels. This is done once, ahead of both benches, so that it is
// in neither one's measurements.
await page.evaluate(() => window.images.keepLarge(4000, 3000));

describe("a photo of 12 megapixels", () => {
  // The page measures its own longest wait and each call adds it here, the warm-up's too. With
  // time 0, the iterations alone decide how often a bench runs.
  const waits: { worker: number[]; page: number[] } = { worker: [], page: [] };
  const options = { iterations: 5, time: 0, warmupIterations: 1, warmupTime: 0 };
  bench(
    "in the worker",
    async () => {
      waits.worker.push(await page.evaluate(() => window.images.longestWait("worker")));
    },
    options,
  );
  bench(
    "on the page's own thread",
    async () => {
      waits.page.push(await page.evaluate(() => window.images.longestWait("page")));
    },
    {
      ...options,
      async teardown(_task, mode) {
        // Teardown also follows the warm-up. Stopping the built page then would leave the measured
        // runs without one.
        if (mode !== "run") return;
        const told = Object.entries(waits).map(
          ([where, ms]) => `${where} ${ms.map((one) => one.toFixed(0)).join(", ")}`,
        );
        console.log(`the page stood still for at most, in ms: ${told.join("; ")}`);
        await built.stop();
      },
    },
  );
});
