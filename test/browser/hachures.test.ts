// The hills of the traditional look on the page's map, traced over the mountain island of the sample waters.
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { packPlate } from "../../src/chart/hachure/packPlate.ts";
import { GRAIN_SALT, grain, HACHURE } from "../../src/chart/hachure/pencil.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { type DataServer, serveData } from "../../standin/data/server.ts";
import { BuiltPage, SLOW_MS, UNHURRIED } from "./builtPage.ts";
import type {} from "./depthPage/main.ts";

const built = new BuiltPage([UNHURRIED]);
let server: DataServer;
let page: Page;

const { ardvale } = OBJECTS;
/** On a slope of the mountains, and out at sea. */
const HILL = [ardvale.lon + 0.045, ardvale.lat] as const;
const TIMEOUT = 4 * SLOW_MS;
/** Strokes that are drawn take less to fade in. */
const FADE_MS = 300;

beforeAll(async () => {
  server = await serveData();
  // Set before the page's server starts, and taken away again in `afterAll` so that it does not
  // stay in the process.
  process.env.QM_RELIEF_ROOT = `${server.origin}/relief/terrarium`;
  await built.start("depthPage");
  page = await (await built.visitor()).newPage();
  await page.setViewportSize({ width: 320, height: 240 });
  const data = encodeURIComponent(`${server.origin}/blocks/v1/manifest.json`);
  await page.goto(`${built.served.address}?look=traditional&at=${HILL.join()}&datum=0&data=${data}`);
}, TIMEOUT);
afterAll(async () => {
  delete process.env.QM_RELIEF_ROOT;
  await built.stop();
  await server.close();
});

async function inkOnTheHill(): Promise<number> {
  // Both the strokes and the layer must be finished, and the fade must have passed as well;
  // measured earlier, the ink would be too faint to compare.
  await page.waitForFunction(() => window.depths.hachures.isSettled && window.depths.layer.shownWhole(), undefined, {
    timeout: TIMEOUT,
  });
  await page.waitForTimeout(FADE_MS);
  return page.evaluate((hill) => window.depths.inkAt(hill), HILL);
}

test(
  "strokes stand on the slope, in the traditional look alone, and come back after a lost context",
  async () => {
    const ink = await inkOnTheHill();
    // The two limits shut out a slope without strokes as well as one filled almost solid.
    expect(ink).toBeGreaterThan(0.03);
    expect(ink).toBeLessThan(0.8);
    await page.evaluate(() => window.depths.hachures.setOn(false));
    // Something else on the map may still darken the spot, so the ink has to fall below a third
    // and not to zero.
    expect(await page.evaluate((hill) => window.depths.inkAt(hill), HILL)).toBeLessThan(ink / 3);
    await page.evaluate(async () => {
      window.depths.hachures.setOn(true);
      await window.depths.loseContext();
    });
    expect(Math.abs((await inkOnTheHill()) - ink)).toBeLessThan(0.02);
  },
  2 * TIMEOUT,
);

test(
  "a new release is drawn in place of the old one, which stands until then",
  async () => {
    const ink = await inkOnTheHill();
    const [before, during] = await page.evaluate(async (hill) => {
      const { hachures, inkAt } = window.depths;
      const release = Reflect.get(hachures, "release");
      hachures.setReliefRelease("another");
      // Measured right after the change, without waiting for the strokes to settle, so it shows
      // what stands in the meantime.
      const shown = await inkAt(hill);
      // The true release is put back so that the last measurement, and later tests on this page,
      // see the same hills again.
      hachures.setReliefRelease(release);
      return [release, shown] as const;
    }, HILL);
    expect(before).not.toBe("");
    expect(Math.abs(during - ink)).toBeLessThan(0.02);
    expect(Math.abs((await inkOnTheHill()) - ink)).toBeLessThan(0.02);
  },
  2 * TIMEOUT,
);

test("the graphics processor leaves out the grains of a stroke that the tracer's hash does", async () => {
  // One thin stroke along the middle of a row of pixels, so near that each grain takes six of them.
  const [from, to, pxEach] = [2, 14, 32];
  // Half a pixel is added so that the stroke runs through the middle of a row: 8 * 32 + 0.5 =
  // 256.5 lies in row 256, the one cut out below.
  const y = 8 + 0.5 / pxEach;
  const { segs, cells } = packPlate({
    ...{ tx: 0, ty: 0, n: 1, off: Int32Array.of(0, 2), pts: Float32Array.of(from, y, to, y) },
    ...{ width: Float32Array.of(0.1), ink: Float32Array.of(1) },
  });
  const rows = await page.evaluate(
    ([numbers, firsts, row]) => {
      const plate = { tx: 0, ty: 0, segs: Float32Array.from(numbers), cells: Uint32Array.from(firsts) };
      const channels = window.depths.hachures.debugLines({ zr: 17, tx: 0, ty: 0 }, [plate]);
      return channels.map((pixels) => [...pixels.subarray(512 * row, 512 * (row + 1))]);
    },
    [[...segs], [...cells], 8 * pxEach] as const,
  );
  // The seed and the number of grains are taken from places 6 and 7 of the packed stroke, so a
  // change of that layout has to be followed here.
  const [seed = 0, grains = 0] = segs.subarray(6);
  const all = Array.from({ length: grains }, (_, i) => i);
  const missing = all.filter((i) => grain(seed, i, GRAIN_SALT.gap) < HACHURE.GAP);
  // Makes sure that there are gaps to find; with none, two empty lists would agree.
  expect(missing.length).toBeGreaterThan(3);
  // With 64 grains, grain 0 has its middle at 2 + 0.5 * 12 / 64 = 2.09375, which is pixel 67, well
  // inside its pixels 64 to 69 and away from softened ends.
  const middleOf = (i: number) => Math.floor((from + ((i + 0.5) * (to - from)) / grains) * pxEach);
  // The lists must be equal in each channel, so a grain left out wrongly fails just as one drawn
  // wrongly does.
  for (const pixels of rows) expect(all.filter((i) => pixels[middleOf(i)] === 0)).toEqual(missing);
});
