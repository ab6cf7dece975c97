// A waypoint is dragged on a plan as long as plans may be: the page's script may take a small part of a frame of 16 ms.
import { bench } from "vitest";
import { BuiltPage } from "./builtPage.ts";
import type {} from "./routePage/main.ts";

const RUNS = 120;

const built = new BuiltPage();
await built.start("routePage");
const page = await (await built.visitor({ viewport: { width: 844, height: 390 } })).newPage();
await page.goto(built.served.address);
await page.evaluate(() => window.dragging.ready);
const times: number[] = [];

bench(
  "a frame of the drag",
  async () => {
    times.push(await page.evaluate(() => window.dragging.drag()));
  },
  {
    ...{ iterations: RUNS, warmupIterations: 5, time: 0, warmupTime: 0 },
    async teardown() {
      if (times.length < RUNS) return;
      const sorted = times.splice(0).toSorted((a, b) => a - b);
      console.log(`script: ${sorted[sorted.length >> 1]?.toFixed(1)} ms, worst ${sorted.at(-1)?.toFixed(1)} ms`);
      await built.stop();
    },
  },
);
