// What a new answer of the backend costs the page with 300 shared and 1,000 public boats in view: under 8 ms.
import { bench } from "vitest";
import type {} from "./boatsPage/main.ts";
import { BuiltPage } from "./builtPage.ts";

const RUNS = 30;

const built = new BuiltPage();
await built.start("boatsPage");
const page = await (await built.visitor({ viewport: { width: 1440, height: 900 } })).newPage();
await page.goto(built.served.address);
await page.evaluate(() => window.boatsOfOthers.ready);
const times: number[] = [];

bench(
  "an answer with 1,300 boats of others",
  async () => {
    times.push(await page.evaluate(() => window.boatsOfOthers.answer()));
  },
  {
    ...{ iterations: RUNS, warmupIterations: 3, time: 0, warmupTime: 0 },
    async teardown() {
      if (times.length < RUNS) return;
      const sorted = times.splice(0).toSorted((a, b) => a - b);
      console.log(
        `script: best ${sorted[0]?.toFixed(1)} ms, middle ${sorted[sorted.length >> 1]?.toFixed(1)} ms, worst ${sorted.at(-1)?.toFixed(1)} ms`,
      );
      await built.stop();
    },
  },
);
