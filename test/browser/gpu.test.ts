// The chart as the graphics processor paints it in a real browser, against the workers' painters: equal to the pixel.
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { BuiltPage } from "./builtPage.ts";
import type {} from "./gpuPage/main.ts";

const built = new BuiltPage();
let page: Page;

beforeAll(async () => {
  await built.start("gpuPage");
  page = await (await built.visitor()).newPage();
  await page.goto(built.served.address);
});
afterAll(() => built.stop());

test("each step makes what its stage of the workers' painters makes", async () => {
  expect(await page.evaluate(() => window.gpu.steps())).toEqual([]);
});

test("whole pictures, moved ones and changed depths are equal to the pixel", async () => {
  expect(await page.evaluate(() => window.gpu.selfTest())).toEqual({ cases: 59, differing: 0, first: null });
});

test.each([
  ["depths between texels", "corners.yw * f.x + 128", "corners.yw * f.x + 127"],
  ["the curve of depths", "int sum = 128;", "int sum = 127;"],
  ["the share of water", "abs(water) * 512 + known", "abs(water) * 512"],
  ["ink over a colour", "base.rgb * rest + 127", "base.rgb * rest + 126"],
])("another rounding is found out: %s", async (_, from, to) => {
  const { differing, first } = await page.evaluate((change) => window.gpu.changedTest(change), [from, to] as const);
  expect(differing).toBeGreaterThan(0);
  expect(first).toContain(" px differ, first at (");
});
