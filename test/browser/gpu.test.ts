// The chart as the graphics processor paints it in a real browser, against the workers' painters: equal to the pixel.
// QM_GPU_SEEDS says how many sets of made-up frames are compared.
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ChartStyle } from "../../src/chart/style/chartStyle.ts";
import { CHART_DATUM, DATUM_M, OBJECTS } from "../../standin/data/area.ts";
import { type DataServer, serveData } from "../../standin/data/server.ts";
import { madeCamera, madeStyle } from "../made/madeFrame.ts";
import { BuiltPage, SLOW_MS, UNHURRIED } from "./builtPage.ts";
import type {} from "./gpuPage/main.ts";

const SEEDS = Number(process.env.QM_GPU_SEEDS ?? 1);

const built = new BuiltPage([UNHURRIED]);
let server: DataServer;
let page: Page;

beforeAll(async () => {
  server = await serveData();
  await built.start("gpuPage");
  page = await (await built.visitor()).newPage();
  await page.goto(built.served.address);
});
afterAll(async () => {
  await built.stop();
  await server.close();
});

test("each step makes what its stage of the workers' painters makes", async () => {
  expect(await page.evaluate(() => window.gpu.steps())).toEqual([]);
});

test(
  "whole pictures, moved ones and changed depths are equal",
  async () => {
    for (let set = 0; set < SEEDS; set += 1) {
      // The seeds of the sets lie far apart: with `QM_GPU_SEEDS` at 3 they start at 1, 100001 and
      // 200001. The time limit below grows with the number of sets.
      const result = await page.evaluate((seed) => window.gpu.selfTest(seed), 1 + 100_000 * set);
      // The set's number is part of the comparison so that a failure names it. The fixed count of
      // cases keeps a shortened list from passing with nothing compared.
      expect({ set, ...result }).toEqual({ set, cases: 59, differing: 0, first: null });
    }
  },
  SEEDS * SLOW_MS,
);

// These rows show that the comparison notices a change of one in a rounding term. The first text
// must occur literally in a shader, since `rendererWith` throws when none contains it; editing
// such a line there means editing it here.
test.each([
  ["depths between texels", "corners.yw * f.x + 128", "corners.yw * f.x + 127"],
  ["the curve of depths", "int sum = 128;", "int sum = 127;"],
  ["the share of water", "abs(water) * 512 + known", "abs(water) * 512"],
  ["ink over a colour", "base.rgb * rest + 127", "base.rgb * rest + 126"],
])("another rounding is found out: %s", async (_, from, to) => {
  // An unnoticed change gives null, which fails the match below.
  const first = await page.evaluate((change) => window.gpu.changedTest(change), [from, to] as const);
  expect(first).toMatch(/ px differ, first at \(\d+, \d+\) cpu [\d ]+ gpu [\d ]+$/);
});

test("the sample waters are equal in both looks", async () => {
  const datum = { z0: DATUM_M, datum: CHART_DATUM };
  const engraved: Partial<ChartStyle> = { engraved: true, night: true, lines: { intervalM: 5 }, shiftM: 1.1 };
  const views = [
    [madeCamera({ ...OBJECTS.westBay, width: 1296, height: 816 }), madeStyle({ datum })],
    [madeCamera({ ...OBJECTS.westBay, bearing: 20, zoom: 14.3 }), madeStyle({ ...engraved, datum })],
  ] as const;
  // The host has to be started before workers are opened. The frames are then counted one after
  // another with the same workers, giving one number for each view: a plain one, and an engraved
  // night view that is turned and has shifted depths.
  const differing = await page.evaluate(
    async ([url, ...frames]) => {
      window.charts.startHost(url);
      const workers = await window.charts.open();
      const counts: number[] = [];
      for (const [cam, style] of frames) counts.push(await window.gpu.realFrame(workers, cam, style));
      return counts;
    },
    [`${server.origin}/blocks/v1/manifest.json`, ...views] as const,
  );
  expect(differing).toEqual([0, 0]);
});
