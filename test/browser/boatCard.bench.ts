// An open boat card that gets a position and a sample every second: no photo and no face is replaced.
import { bench, describe } from "vitest";
import type {} from "./boatCardPage/main.ts";
import { BuiltPage } from "./builtPage.ts";

/**
 * Each iteration of the bench plays one second, so 60 of them make a minute of an open card.
 */
const SECONDS = 60;

const built = new BuiltPage();
await built.start("boatCardPage");
const page = await (await built.visitor({ viewport: { width: 740, height: 360 } })).newPage();
await page.goto(built.served.address);
await page.waitForFunction(() => window.boatCard);

describe("a second of an open boat card", () => {
  for (const isPage of [false, true]) {
    let last = "";
    bench(
      isPage ? "her profile" : "her card",
      async () => {
        const { words, replaced } = await page.evaluate(() => window.boatCard.hear());
        // On the card the words must change with each second. The same text twice would mean that
        // the news didn't get through and that nothing was measured.
        if (!isPage && words === last) throw new Error("nothing new shows");
        if (replaced > 0) throw new Error(`${replaced} photos came or went`);
        last = words;
      },
      {
        ...{ iterations: SECONDS, warmupIterations: 0, time: 0, warmupTime: 0 },
        async setup(_task, mode) {
          // The hook is also called for the warm-up, which has no iterations here, so the card is
          // opened for the real run alone.
          if (mode !== "run") return;
          const photos = await page.evaluate((given) => window.boatCard.open(given), isPage);
          // The profile has three photos and three faces of people, hence six.
          if (photos < (isPage ? 6 : 1)) throw new Error(`${photos} photos show`);
        },
        async teardown(_task, mode) {
          // Both benches share one page, so the last of them stops it.
          if (isPage && mode === "run") await built.stop();
        },
      },
    );
  }
});
