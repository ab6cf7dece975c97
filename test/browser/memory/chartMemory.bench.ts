// What the application holds after its chart was panned, zoomed and turned for a while: a tablet shows it for days, so
// nothing may grow without end.
import { join } from "node:path";
import { bench, describe } from "vitest";
import { LocalApplication } from "../../../scripts/localApplication.ts";
import { madeFolder } from "../../made/madeFolder.ts";
import { ChartJourney } from "./chartJourney.ts";
import { WatchedBrowser } from "./watchedBrowser.ts";

/** QM_MINUTES makes it longer. */
const MINUTES = Number(process.env.QM_MINUTES ?? 2);
const MIB = 2 ** 20;
/** A tablet's. */
const SIZE = [1280, 800] as const;

const folder = madeFolder();
const application = await LocalApplication.start({ folder });

/** Asks a worker as its page does, which does not hear the answer. */
const COUNTERS = `new Promise((resolve) => {
  const { postMessage } = globalThis;
  globalThis.postMessage = (message, ...rest) => {
    if (message.type !== "debug-mem") return postMessage(message, ...rest);
    globalThis.postMessage = postMessage;
    resolve(message.stats);
  };
  dispatchEvent(new MessageEvent("message", { data: { type: "debug-mem", id: 0 } }));
})`;

const COUNTED = {
  page: "__quillomarn.depthChart.memStats()",
  chartWorker: COUNTERS,
  computeWorker: COUNTERS,
};

async function heldBy(browser: WatchedBrowser): Promise<Map<string, number>> {
  const counters: [string, number][] = [];
  for (const [thread, expression] of Object.entries(COUNTED)) {
    const counted = (await browser.run(expression, thread)) as Readonly<Record<string, number>>;
    for (const [name, count] of Object.entries(counted)) {
      counters.push([`${thread}: ${name}`, /bytes$/i.test(name) ? count / MIB : count]);
    }
  }
  return new Map([...(await browser.heaps()), ...(await browser.processes()), ...counters]);
}

describe.each(["cpu", "gpu"] as const)(`${MINUTES} minutes of a chart painted by the %s`, (engine) => {
  bench(
    "memory at a tenth of the time and at its end",
    async () => {
      const url = application.signedInAddress.replace("#", `?engine=${engine}#`);
      const browser = await WatchedBrowser.open({ url, profile: join(folder, engine), size: SIZE });
      const journey = new ChartJourney(browser);
      await journey.begin(engine);
      await journey.travel(0.1 * MINUTES);
      const first = await heldBy(browser);
      await journey.travel(0.9 * MINUTES);
      const last = await heldBy(browser);
      await browser.close();
      console.log(`${journey.moves} moves; MiB, and counts:`);
      const rounded = (value = 0) => Math.round(value * 10) / 10;
      const rows = [...last].map(([name, end]) => [name, { tenth: rounded(first.get(name)), end: rounded(end) }]);
      console.table(Object.fromEntries(rows));
    },
    {
      iterations: 1,
      time: 0,
      warmupIterations: 0,
      warmupTime: 0,
      // The last one closes the application: hooks do not run here.
      async teardown(_task, mode) {
        if (mode === "run" && engine === "gpu") await application.close();
      },
    },
  );
});
