// A year aboard against the first day, each in a browser profile of its own: what the skipper waits for may take half as long again.
import { join } from "node:path";
import { type BrowserContext, type Locator, chromium as playwright } from "playwright-core";
import { afterAll, bench } from "vitest";
import { chromium } from "../../scripts/chromium.ts";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { buildPage } from "./buildPages.ts";
import { SLOW_MS } from "./builtPage.ts";
import type {} from "./yearPage/main.ts";

/**
 * Fills two browser profiles over one application, one with a single day and one with DAYS of
 * them, then times the same five waits in both. A profile is filled through the year page, which
 * must be built into the served folder before either profile opens it. The bench visits the two in
 * turn, takes the least time of each wait, and fails when a ratio is above MOST.
 */
const DAYS = Number(process.env.QM_DAYS ?? 300);
/**
 * One more round than this is run and round 0 is thrown away: 3 means four visits to each profile.
 */
const ROUNDS = 3;
const LOOKS = 20;
const MOST = 1.5;

const application = await LocalApplication.start({ folder: madeFolder() });
await buildPage("yearPage", join(application.pageFolder, "year"));
application.backend.servePage(application.pageFolder);

/** Who lived aboard so many days; ready to be looked at. */
async function lived(email: string, days: number): Promise<BrowserContext> {
  const context = await playwright.launchPersistentContext(madeFolder(), {
    ...{ executablePath: chromium(), args: ["--no-sandbox"], viewport: { width: 844, height: 390 } },
  });
  context.setDefaultTimeout(4 * SLOW_MS);
  await context.addInitScript(() => localStorage.setItem("quillomarn:safety-read", "yes"));
  // The loader of this file calls it in each function that has a name.
  await context.addInitScript({ content: "globalThis.__name = (named) => named" });
  const page = await context.newPage();
  await page.goto(application.signedInAddressOf({ email }));
  // The year page reads user and device from this entry as it loads, so it may open only once the
  // application has written the user there.
  await page.waitForFunction(() => JSON.parse(localStorage.getItem("quillomarn:track-upload") ?? "{}").user);
  await page.goto(`${application.address}year/`);
  await page.evaluate((count) => window.year.live(count), days);
  await page.close();
  return context;
}

/** Milliseconds of each thing that the skipper waits for. */
async function waits(context: BrowserContext): Promise<Readonly<Record<string, number>>> {
  const beside = await context.newPage();
  await beside.goto(`${application.address}year/`);
  const page = await context.newPage();
  const startMs = Date.now();
  const since = () => Date.now() - startMs;
  await page.goto(application.address, { waitUntil: "commit" });
  // Not awaited here, so that it runs while the chart is drawn. The time is noted when the
  // position arrives, not when the result is picked up below.
  const stored = beside.evaluate((t) => window.year.stored(t), startMs).then(since);
  await page.waitForFunction(
    () => {
      const { map, chart } = Reflect.get(window, "__quillomarn") ?? {};
      return map?.isStyleLoaded() && chart?.depth?.shownPending() === 0;
    },
    undefined,
    { polling: 50 },
  );
  const chart = since();
  const position = await stored;
  const opened = async (button: string, shown: Locator, typed?: string) => {
    // The button is found before the clock starts, so that the search for it is not counted.
    const pressed = await page.getByRole("button", { name: button, exact: true }).elementHandle();
    const beganMs = performance.now();
    // A dispatched event skips playwright's checks that the button is stable and can be hit, whose
    // waiting would be counted too.
    await pressed?.dispatchEvent("click");
    if (typed !== undefined) await page.getByRole("searchbox").fill(typed);
    await shown.waitFor();
    return performance.now() - beganMs;
  };
  const menu = await opened("Menu", page.getByText("Saved tracks", { exact: true }));
  const search = await opened("Search", page.locator("button", { hasText: "Rock 1" }).first(), "rock 1");
  await page.close();
  const looks = await beside.evaluate((times) => window.year.looks(times), LOOKS);
  await beside.close();
  // The middle of the sorted times, for 20 looks the one at index 10, so a single slow look hardly
  // matters.
  const look = looks.toSorted((a, b) => a - b)[LOOKS / 2] ?? 0;
  return { chart, position, menu, search, look };
}

const [first, year] = await Promise.all([lived(application.second.email, 1), lived(application.account.email, DAYS)]);

bench(
  "a year aboard",
  async () => {
    const rounds: Record<"first" | "year", Readonly<Record<string, number>>[]> = { first: [], year: [] };
    // In turn, as the machine may be busy for a while. The first one of each still reads what the page keeps of charts.
    for (let round = 0; round <= ROUNDS; round += 1) {
      for (const [name, context] of [
        ["first", first],
        ["year", year],
      ] as const) {
        const took = await waits(context);
        if (round > 0) rounds[name].push(took);
      }
    }
    // The least of the rounds is the one that other work disturbed least. A wait that was not
    // measured makes the result NaN.
    const least = (of: "first" | "year", what: string) =>
      Math.min(...rounds[of].map((took) => took[what] ?? Number.NaN));
    const rows = Object.keys(rounds.year[0] ?? {}).map((what) => {
      const [before, after] = [least("first", what), least("year", what)];
      return [
        what,
        {
          "first day, ms": Math.round(before),
          [`day ${DAYS}, ms`]: Math.round(after),
          ratio: Number((after / before).toFixed(2)),
        },
      ] as const;
    });
    console.table(Object.fromEntries(rows));
    // Written as a negation so that NaN counts as slow. 200 ms against 300 is a ratio of 1.5 and
    // passes, 200 against 304 is 1.52 and fails.
    const slow = rows.filter(([, { ratio }]) => !(ratio <= MOST)).map(([what]) => what);
    if (slow.length > 0) throw new Error(`more than ${MOST} times as long as on the first day: ${slow.join(", ")}`);
  },
  { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
);

// Before the folders go.
afterAll(async () => {
  await Promise.all([first.close(), year.close()]);
  await application.close();
}, SLOW_MS);
