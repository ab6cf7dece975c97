// From a tap on the chart to the depth in its card, which comes off the picture, and to the verdict, which a worker gives.
import { bench, describe } from "vitest";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { readyBrowser } from "../../scripts/readyBrowser.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

const application = await LocalApplication.start({ folder: madeFolder() });
const browser = await readyBrowser();
const context = await browser.newContext({ viewport: { width: 1280, height: 800 } });
context.setDefaultTimeout(2 * SLOW_MS);
const { lon, lat } = OBJECTS.westBay;
await context.addInitScript(
  (text) => localStorage.setItem("quillomarn:view", text),
  JSON.stringify({ lon: lon - 0.004, lat: lat + 0.002, zoom: 15 }),
);
const page = await context.newPage();
await page.goto(application.signedInAddress);
await page.waitForFunction(() => Reflect.get(window, "__quillomarn")?.chart?.ready);
await page.evaluate(() => {
  // A second tap would make a double one of the first, and every tap waits for it: that time is not the card's.
  const { chart } = Reflect.get(window, "__quillomarn");
  chart.taps.after = (_: Event, act: () => void) => act();
});

/** Milliseconds from the tap until the card holds each. */
async function tapAt(x: number, y: number): Promise<Readonly<Record<"depth" | "verdict", number>>> {
  await page.evaluate(() => {
    const clicked = new Promise<MouseEvent>((resolve) => addEventListener("click", resolve, { once: true }));
    const told = clicked.then(({ timeStamp }) =>
      Promise.all(
        [".qm-figure", "[data-verdict]"].map(async (selector) => {
          while (!document.querySelector(`.qm-readout:not([hidden]) ${selector}`)) {
            await new Promise((resolve) => setTimeout(resolve, 1));
          }
          return performance.now() - timeStamp;
        }),
      ),
    );
    Reflect.set(window, "told", { told });
  });
  await page.mouse.click(x, y);
  const [depth = 0, verdict = 0] = await page.evaluate(() => Reflect.get(window, "told").told as Promise<number[]>);
  await page.locator(".qm-readout").getByRole("button", { name: "Close" }).click();
  return { depth, verdict };
}

await tapAt(700, 400);

describe("a tap on the chart", () => {
  const taps: Awaited<ReturnType<typeof tapAt>>[] = [];
  bench(
    "until depth and verdict stand in the card",
    async () => {
      taps.push(await tapAt(600 + 12 * taps.length, 380 + 7 * taps.length));
    },
    {
      ...{ iterations: 9, time: 0, warmupIterations: 0, warmupTime: 0 },
      // Hooks do not run here.
      async teardown(_task, mode) {
        if (mode !== "run") return;
        const middle = (of: "depth" | "verdict") => taps.map((tap) => tap[of]).sort((a, b) => a - b)[taps.length >> 1];
        console.log(
          `ms, in the middle: depth ${middle("depth")?.toFixed(0)}, verdict ${middle("verdict")?.toFixed(0)}`,
        );
        await browser.close();
        await application.close();
      },
    },
  );
});
