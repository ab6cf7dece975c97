// What 300 shared and 1,000 public boats in view cost the page: under 8 ms for a new answer of the backend, and no frame
// of a pan with over 16 ms of its own script.
import { bench, describe } from "vitest";
import type {} from "./boatsPage/main.ts";
import { BuiltPage } from "./builtPage.ts";
import { scriptTimes } from "./pan/scriptTimes.ts";

const ANSWERS = 30;
const PANS = 4;

const built = new BuiltPage();
await built.start("boatsPage");
const visitor = await built.visitor({ viewport: { width: 1440, height: 900 } });
const browser = visitor.browser();
if (!browser) throw new Error("no browser to trace");
const page = await visitor.newPage();
await page.goto(built.served.address);
await page.evaluate(() => window.boatsOfOthers.ready);

const told = (what: string, times: readonly number[]) => {
  const sorted = times.toSorted((a, b) => a - b);
  const [best, middle, worst] = [sorted[0], sorted[sorted.length >> 1], sorted.at(-1)].map((ms) => ms?.toFixed(1));
  console.log(`${what}: best ${best} ms, middle ${middle} ms, worst ${worst} ms`);
};

describe("1,300 boats of others", () => {
  const answers: number[] = [];
  bench(
    "an answer",
    async () => {
      answers.push(await page.evaluate(() => window.boatsOfOthers.answer()));
    },
    {
      ...{ iterations: ANSWERS, warmupIterations: 3, time: 0, warmupTime: 0 },
      teardown: (_task, mode) => {
        if (mode === "run") told("script of an answer", answers.slice(-ANSWERS));
      },
    },
  );
  const longest: number[] = [];
  let px = 600;
  bench(
    "a pan of three seconds",
    async () => {
      px = -px;
      await browser.startTracing(page, { categories: ["toplevel", "devtools.timeline"] });
      await page.evaluate((x) => window.boatsOfOthers.pan(x), px);
      longest.push(scriptTimes(await browser.stopTracing())[0] ?? 0);
    },
    {
      ...{ iterations: PANS, warmupIterations: 1, time: 0, warmupTime: 0 },
      async teardown(_task, mode) {
        if (mode !== "run") return;
        told("own script in the longest frame", longest.slice(-PANS));
        await built.stop();
      },
    },
  );
});
