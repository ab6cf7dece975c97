// A first visit in Greek, which comes in files of its own, beside one in English, which is part of the page: the first
// paint comes at most 10 % later. Both are visited in turns, so that what else the machine does slows both.
import type { Page } from "playwright-core";
import { bench } from "vitest";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { readyBrowser } from "../../scripts/readyBrowser.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

const MOST_PERCENT = 10;
const NOISE_PERCENT = 2;
const TURNS = { least: 30, most: 120 };

const application = await LocalApplication.start({ folder: madeFolder() });
const browser = await readyBrowser();

const MOMENTS = {
  "the first paint": (page: Page) =>
    page.waitForFunction(() => performance.getEntriesByName("first-contentful-paint")[0]?.startTime),
  "one can sign in": (page: Page) =>
    page.waitForFunction(() => document.querySelector("input[type=password]")?.checkVisibility() && performance.now()),
};
type Moment = keyof typeof MOMENTS;

async function visit(locale: string): Promise<Record<Moment, number>> {
  const context = await browser.newContext({ locale });
  context.setDefaultTimeout(2 * SLOW_MS);
  const page = await context.newPage();
  await page.goto(application.address, { waitUntil: "commit" });
  const waits = Object.entries(MOMENTS).map(async ([name, until]) => [name, await (await until(page)).jsonValue()]);
  const times = Object.fromEntries(await Promise.all(waits));
  await context.close();
  return times;
}

/** The median, and how far it may lie from that of endless visits. */
function middle(values: readonly number[]): { median: number; noise: number } {
  const sorted = values.toSorted((a, b) => a - b);
  const at = (i: number) => sorted[Math.round(i)] ?? Number.NaN;
  const [centre, aside] = [(values.length - 1) / 2, Math.sqrt(values.length) / 2];
  return { median: at(centre), noise: (at(centre + aside) - at(centre - aside)) / 2 };
}

bench(
  "first visits in English and in Greek",
  async () => {
    const english: Record<Moment, number>[] = [];
    const greek: Record<Moment, number>[] = [];
    const later = (name: Moment) =>
      middle(greek.map((visit, i) => 100 * (visit[name] / (english[i]?.[name] ?? Number.NaN) - 1)));
    const names: readonly Moment[] = ["the first paint", "one can sign in"];
    const isNoisy = () => names.some((name) => later(name).noise > NOISE_PERCENT);
    while (greek.length < TURNS.least || (isNoisy() && greek.length < TURNS.most)) {
      // Whoever comes first in a turn finds the machine otherwise than the second.
      const order = greek.length % 2 === 0 ? ([english, greek] as const) : ([greek, english] as const);
      for (const visits of order) visits.push(await visit(visits === greek ? "el" : "en"));
    }
    for (const name of names) {
      const ms = [english, greek].map((visits) => middle(visits.map((visit) => visit[name])).median.toFixed(0));
      const { median, noise } = later(name);
      console.log(
        `until ${name}: English ${ms[0]} ms, Greek ${ms[1]} ms, ${median.toFixed(1)} % ± ${noise.toFixed(1)} % later (${greek.length} turns)`,
      );
      if (name === "the first paint" && median - noise > MOST_PERCENT)
        throw new Error(`${name} comes ${median.toFixed(0)} % later in Greek`);
    }
  },
  {
    ...{ iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
    async teardown(_task, mode) {
      if (mode !== "run") return;
      await browser.close();
      await application.close();
    },
  },
);
