// One pass of the page's layout on a small phone: at rest, with an alarm over an open card, and that with the largest
// words on a phone held sideways, where no arrangement holds everything.
import type { Page } from "playwright-core";
import { bench, describe } from "vitest";
import { BuiltPage } from "./builtPage.ts";
import type {} from "./layoutPage/main.ts";

const built = new BuiltPage();

async function opened(crowded: boolean, size = 1): Promise<Page> {
  const page = await (await built.visitor()).newPage();
  await page.setViewportSize(size > 1 ? { width: 740, height: 360 } : { width: 360, height: 640 });
  await page.goto(built.served.address);
  await page.waitForFunction(() => window.stage);
  await page.evaluate(
    ([isCrowded, scale]) => {
      document.documentElement.style.setProperty("--qm-size", String(scale));
      window.stage.fill(2);
      window.stage.reportButton();
      if (isCrowded) {
        window.stage.card();
        window.stage.alarm();
      }
      return window.stage.layout.settle();
    },
    [crowded, size] as const,
  );
  return page;
}

/** Many at once: the way to the browser and back takes longer than a pass. */
const passes = (page: Page) =>
  page.evaluate(() => {
    for (let i = 0; i < 10; i++) window.stage.layout.runFit();
  });

await built.start("layoutPage");
const rest = await opened(false);
const crowded = await opened(true);
const large = await opened(true, 1.6);

describe("ten passes of the layout on a small phone", () => {
  bench("at rest", () => passes(rest));
  bench("an alarm over an open card", () => passes(crowded));
  bench("the largest words, held sideways", () => passes(large), {
    ...{ time: 0, iterations: 3, warmupTime: 0, warmupIterations: 0 },
    // The last one closes the browser: hooks do not run here.
    async teardown(_task, mode) {
      if (mode === "run") await built.stop();
    },
  });
});
