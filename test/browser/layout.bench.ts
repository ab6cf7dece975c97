// One pass of the page's layout on a small phone: at rest, and with an alarm over an open card.
import type { Page } from "playwright-core";
import { bench, describe } from "vitest";
import { BuiltPage } from "./builtPage.ts";
import type {} from "./layoutPage/main.ts";

const built = new BuiltPage();

async function opened(crowded: boolean): Promise<Page> {
  const page = await (await built.visitor()).newPage();
  await page.setViewportSize({ width: 360, height: 640 });
  await page.goto(built.served.address);
  await page.waitForFunction(() => window.stage);
  await page.evaluate((isCrowded) => {
    window.stage.fill(2);
    if (isCrowded) {
      window.stage.card();
      window.stage.alarm();
    }
    return window.stage.layout.settle();
  }, crowded);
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

describe("ten passes of the layout on a small phone", () => {
  bench("at rest", () => passes(rest));
  bench("an alarm over an open card", () => passes(crowded), {
    // The last one closes the browser: hooks do not run here.
    async teardown(_task, mode) {
      if (mode === "run") await built.stop();
    },
  });
});
