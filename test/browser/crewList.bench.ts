// What a new view of the crew costs the open list with 12 people and 24 devices: under 4 ms.
import { bench } from "vitest";
import { BuiltPage } from "./builtPage.ts";
import type {} from "./crewPage/main.ts";

const RUNS = 100;

const built = new BuiltPage();
await built.start("crewPage");
const page = await (await built.visitor({ viewport: { width: 390, height: 844 } })).newPage();
await page.goto(built.served.address);
await page.waitForFunction(() => window.crewList);
// The first ones find the list still being laid out.
for (let i = 0; i < 5; i++) await page.evaluate(() => window.crewList.take());
const times: number[] = [];

bench(
  "a new view of 24 devices",
  async () => {
    const { ms, replaced } = await page.evaluate(() => window.crewList.take());
    if (replaced > 0) throw new Error(`${replaced} elements came or went`);
    times.push(ms);
  },
  {
    ...{ iterations: RUNS, warmupIterations: 0, time: 0, warmupTime: 0 },
    async teardown() {
      if (times.length < RUNS) return;
      const sorted = times.splice(0).toSorted((a, b) => a - b);
      console.log(
        `script and layout: ${sorted[sorted.length >> 1]?.toFixed(1)} ms, worst ${sorted.at(-1)?.toFixed(1)} ms`,
      );
      await built.stop();
    },
  },
);
