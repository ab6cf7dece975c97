// The depth chart of West Bay on a large screen, from the request to the picture or the data set with nothing missing.
import type { Page } from "playwright-core";
import { bench, describe } from "vitest";
import type { ChartFrameRequest } from "../../src/chart/chartMessages.ts";
import { CHART_DATUM, DATUM_M, OBJECTS } from "../../standin/data/area.ts";
import { serveData } from "../../standin/data/server.ts";
import { madeCamera, madeStyle } from "../made/madeFrame.ts";
import { BuiltPage } from "./builtPage.ts";
import type { Timed } from "./chartPage/main.ts";

const RUNS = 7;
const WARM_UP = 1;
const OPTIONS = { iterations: RUNS, warmupIterations: WARM_UP, time: 0, warmupTime: 0 };
const CAM = madeCamera({ ...OBJECTS.westBay, width: 1920, height: 1080 });
const DATUM = { datum: { z0: DATUM_M, datum: CHART_DATUM } };
const STYLES = {
  standard: madeStyle(DATUM),
  engraved: madeStyle({ ...DATUM, engraved: true, lines: { intervalM: 5 } }),
};
type Look = keyof typeof STYLES;
/** Degrees of longitude to 200 pixels. */
const STEP = (200 * 360) / (512 * 2 ** CAM.zoom);

const ELSEWHERE = -29.8;

const server = await serveData();
const built = new BuiltPage();
await built.start("chartPage");

async function opened(): Promise<Page> {
  const page = await (await built.visitor()).newPage();
  await page.goto(built.served.address);
  await page.evaluate((url) => window.charts.startHost(url), `${server.origin}/blocks/v1/manifest.json`);
  return page;
}

const page = await opened();
/**
 * Returns the number under which the page keeps this set of workers. Draws with the same number
 * share what that set has loaded.
 */
const open = () => page.evaluate(() => window.charts.open());

const draw = (workers: number, want: ChartFrameRequest["want"], look: Look, lon = CAM.lon): Promise<Timed> =>
  page.evaluate(([index, kind, cam, style]) => window.charts.workers(index).draw(kind, cam, style, 0), [
    workers,
    want,
    { ...CAM, lon },
    STYLES[look],
  ] as const);

/** All blocks are on the disk from now on. */
await draw(await open(), "image", "standard");

/**
 * By the name of the case, with the runs in the order in which they came. All kinds add to it, and
 * it is told once at the end.
 */
const stages = new Map<string, Timed[]>();
const note = (name: string, timed: Timed) => {
  stages.set(name, [...(stages.get(name) ?? []), timed]);
};
function tellStages(): void {
  for (const [name, runs] of stages) {
    const sorted = [...runs].sort((a, b) => a.ms - b.ms);
    // The stages printed are those of this one run, so they belong together, which averages of
    // each stage would not.
    const median = sorted[sorted.length >> 1];
    const worst = sorted.at(-1);
    console.log(`${name}: ${median?.ms.toFixed(0)} ms, worst ${worst?.ms.toFixed(0)}`, JSON.stringify(median?.stages));
  }
}

/** Depths are the same in both looks. */
const KINDS = [
  ["image", "standard"],
  ["image", "engraved"],
  ["data", "standard"],
] as const;

describe.each(KINDS)("a frame of 1920 x 1080 as %s, %s look", (want, look) => {
  // Sets of workers that are still unused for the measured place. Each run takes one away, since a
  // set that has drawn the place is no longer cold.
  const fresh: number[] = [];
  let warm = 0;
  let lon = CAM.lon;
  const timed = async (name: string, workers: number) =>
    note(`${want} ${look} ${name}`, await draw(workers, want, look, lon));

  // Opens a set on the spot if none is left. That does not spoil the noted figure, which is the
  // time that the draw itself reports.
  const next = (name: string) => async () => timed(name, fresh.pop() ?? (await open()));
  bench("the first of a page, with blocks on the disk", next("first"), {
    ...OPTIONS,
    async setup() {
      // Setup comes before the warm-up and again before the run, so it fills up and does not start
      // over: after a warm-up that took one of 7, it opens one more.
      while (fresh.length < RUNS) fresh.push(await open());
    },
  });

  bench("of a new place, with blocks on the disk", next("cold"), {
    ...OPTIONS,
    async setup() {
      while (fresh.length < RUNS) {
        const workers = await open();
        // A frame of another place gets the workers going, without the tiles of the place to be
        // measured.
        await draw(workers, want, look, ELSEWHERE);
        fresh.push(workers);
      }
    },
  });

  /** Of two places, neither of which can be moved to the other. */
  const there = async () => {
    // Changes sides each time, so no frame repeats the one before, while setup has already loaded
    // the tiles of both places.
    lon = lon === CAM.lon ? ELSEWHERE : CAM.lon;
    await timed("warm", warm);
  };
  bench("with its tiles at hand", there, {
    ...OPTIONS,
    async setup() {
      warm = await open();
      for (const place of [CAM.lon, ELSEWHERE]) await draw(warm, want, look, place);
    },
  });

  const pan = async () => {
    // Each frame is one step east of the last: of 1,920 columns, 200 are new and 1,720 were in the
    // picture before.
    lon += STEP;
    await timed("pan", warm);
  };
  bench("after a pan of 200 pixels", pan, {
    ...OPTIONS,
    async setup() {
      // Starts six steps to the west, so that the 7 runs go from five steps before the middle to
      // one after it. The workers are those of the bench before, which therefore has to come
      // first.
      lon = CAM.lon - 6 * STEP;
      await draw(warm, want, look, lon);
    },
    // The last one closes the browser: hooks do not run here.
    async teardown(_task, mode) {
      // "data" is the last of the kinds, and this is its last bench. A kind added after it would
      // find the browser and the server closed.
      if (mode !== "run" || want !== "data") return;
      tellStages();
      await built.stop();
      await server.close();
    },
  });
});
