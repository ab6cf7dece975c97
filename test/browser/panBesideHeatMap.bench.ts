// A pan of a chart of 1920 x 1080 while the anchorages of the new view are worked out, beside the same pan alone.
import { bench, describe } from "vitest";
import { CHART_DATUM, DATUM_M, OBJECTS } from "../../standin/data/area.ts";
import { serveData } from "../../standin/data/server.ts";
import { madeCamera, madeStyle } from "../made/madeFrame.ts";
import { viewOf } from "./anchorages.ts";
import { BuiltPage } from "./builtPage.ts";
import type {} from "./chartPage/main.ts";

const PLACES = 8;
/** Before the measured ones: new workers are slow at first. */
const WARM_UP = 5;
/** Where the pans begin. */
const WEST = -30.1;
const CAM = madeCamera({ ...OBJECTS.westBay, width: 1920, height: 1080 });
const STYLE = madeStyle({ datum: { z0: DATUM_M, datum: CHART_DATUM } });
/** Degrees of longitude to 200 pixels. */
const STEP = (200 * 360) / (512 * 2 ** CAM.zoom);

const server = await serveData();
const built = new BuiltPage();
await built.start("chartPage");
const page = await (await built.visitor()).newPage();
await page.goto(built.served.address);
await page.evaluate((url) => window.charts.startHost(url), `${server.origin}/blocks/v1/manifest.json`);
const open = () => page.evaluate(() => window.charts.open());

/** The milliseconds of the frame so many pans to the east, and how long a tile is waited for at most. */
function pan(workers: number, want: "image" | "data", pans: number, withHeat: boolean) {
  const lon = WEST + pans * STEP;
  return page.evaluate(
    async ([index, kind, cam, style, view, isJudged]) => {
      const { anchorages } = window.charts.workers(index);
      const heat = isJudged ? anchorages.heatMap(view) : Promise.resolve();
      const { ms } = await window.charts.workers(index).draw(kind, cam, style, 0);
      await heat;
      const again = { ...view, params: { ...view.params, scope: view.params.scope + 1 } };
      return { ms, waitMs: isJudged ? await anchorages.longestWait(anchorages.heatMap(again)) : 0 };
    },
    [workers, want, { ...CAM, lon }, STYLE, viewOf({ lon, lat: CAM.lat }, [12_600, 7100]), withHeat] as const,
  );
}

const middle = (values: readonly number[]): number => [...values].sort((a, b) => a - b)[values.length >> 1] ?? 0;

/**
 * Some places cost three times what others do, by how many new tiles come into view. So each is panned to twice, by new
 * workers each time: once alone, and once beside a heat map.
 */
async function measure(want: "image" | "data") {
  const runs = { alone: [] as number[], beside: [] as number[], waits: [] as number[] };
  for (const odd of [0, 1]) {
    const workers = await open();
    for (let at = -WARM_UP; at < PLACES; at += 1) {
      const withHeat = at < 0 || at % 2 === odd;
      const { ms, waitMs } = await pan(workers, want, at + WARM_UP, withHeat);
      if (at < 0) continue;
      runs[withHeat ? "beside" : "alone"][at] = ms;
      if (withHeat) runs.waits.push(waitMs);
    }
    await page.evaluate((index) => window.charts.workers(index).end(), workers);
  }
  const more = runs.beside.map((ms, at) => ms - (runs.alone[at] ?? 0));
  const [alone, beside] = [middle(runs.alone), middle(runs.beside)];
  return { alone, beside, more: middle(more), "longest wait": middle(runs.waits) };
}

/** All blocks are on the disk from now on. */
await pan(await open(), "data", 0, true);

describe("a pan while anchorages are worked out", () => {
  const table: Record<string, Awaited<ReturnType<typeof measure>>> = {};
  bench(
    "and one without",
    async () => {
      for (const want of ["data", "image"] as const) table[want] = await measure(want);
    },
    {
      iterations: 1,
      time: 0,
      warmupIterations: 0,
      warmupTime: 0,
      // Hooks do not run here.
      async teardown(_task, mode) {
        if (mode !== "run") return;
        console.table(table);
        await built.stop();
        await server.close();
      },
    },
  );
});
