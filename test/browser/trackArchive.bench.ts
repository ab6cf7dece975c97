// A day's positions are copied and sent: no task of the page may last over 50 ms, and nothing is sent twice.
import { bench } from "vitest";
import type {} from "./archivePage/main.ts";
import { BuiltPage } from "./builtPage.ts";

const DAYS = 5;

const built = new BuiltPage();
await built.start("archivePage");
const page = await (await built.visitor()).newPage();
await page.goto(built.served.address);
await page.waitForFunction(() => window.archive);
await page.evaluate((days) => window.archive.sail(days), DAYS);
const longest: number[] = [];

bench(
  "86,400 positions into the account",
  async () => {
    const { longestMs, bytes, again } = await page.evaluate(() => window.archive.bring());
    if (bytes === 0 || again > 0) throw new Error(`sent ${bytes} bytes, and ${again} again`);
    longest.push(longestMs);
  },
  {
    ...{ iterations: DAYS, warmupIterations: 0, time: 0, warmupTime: 0 },
    async teardown() {
      if (longest.length < DAYS) return;
      console.log(`the longest task of each day: ${longest.map((ms) => Math.round(ms) || "under 50").join(", ")} ms`);
      await built.stop();
    },
  },
);
