// A pan of a chart of 1920 x 1080 while the anchorages of the new view are worked out, beside the same pan alone.
import { bench, describe } from "vitest";
import { CHART_DATUM, DATUM_M, OBJECTS } from "../../standin/data/area.ts";
import { serveData } from "../../standin/data/server.ts";
import { madeCamera, madeStyle } from "../made/madeFrame.ts";
import { viewOf } from "./anchorages.ts";
import { BuiltPage } from "./builtPage.ts";
import type {} from "./chartPage/main.ts";

const PAIRS = 8;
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
const workers = await page.evaluate(() => window.charts.open());

let pans = 0;
/** The milliseconds of the next frame to the east, and how long a tile is waited for at most. */
function pan(want: "image" | "data", withHeat: boolean) {
  pans += 1;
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

describe("a pan while anchorages are worked out", () => {
  const table: Record<string, Record<string, number>> = {};
  bench(
    "and one without, in turns",
    async () => {
      for (const want of ["data", "image"] as const) {
        pans = 0;
        const runs = { alone: [] as number[], beside: [] as number[], waits: [] as number[] };
        await pan(want, true);
        for (let pair = 0; pair < PAIRS; pair += 1) {
          // Each goes first in every other pair: no two places cost the same.
          for (const withHeat of pair % 2 === 0 ? [false, true] : [true, false]) {
            const { ms, waitMs } = await pan(want, withHeat);
            (withHeat ? runs.beside : runs.alone).push(ms);
            if (withHeat) runs.waits.push(waitMs);
          }
        }
        const [alone, beside] = [middle(runs.alone), middle(runs.beside)];
        table[want] = { alone, beside, more: beside - alone, "longest wait": middle(runs.waits) };
      }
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
