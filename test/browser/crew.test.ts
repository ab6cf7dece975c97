// Two people in two browsers, who have nothing between them but the relay: each sees the other's device on the chart.
import { type Browser, type Page, chromium as playwright } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { chromium } from "../../scripts/chromium.ts";
import { LocalApplication } from "../../scripts/localApplication.ts";
import type { CrewView } from "../../src/watch/crew/crewView.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

/** Beside the sample boat, and a little off. */
const PLACES = [
  { latitude: 46.8301, longitude: -29.9927, accuracy: 5 },
  { latitude: 46.8304, longitude: -29.9923, accuracy: 5 },
] as const;

let application: LocalApplication;
let browser: Browser;
let pages: readonly [ada: Page, ben: Page];

async function open(account: { readonly email: string }, geolocation: (typeof PLACES)[number]): Promise<Page> {
  const context = await browser.newContext({ permissions: ["geolocation"], geolocation });
  context.setDefaultTimeout(SLOW_MS);
  // The crew's screens have no buttons yet: the test speaks to the core itself, and hears what it tells the page.
  await context.addInitScript(() => {
    window.Worker = class extends Worker {
      constructor(url: string | URL, options?: WorkerOptions) {
        super(url, options);
        if (options?.name !== "core") return;
        Reflect.set(window, "coreWorker", this);
        this.addEventListener("message", ({ data }) => {
          const crew = data.out?.state?.crew;
          if (crew) Reflect.set(window, "crewView", crew);
        });
      }
    };
  });
  const page = await context.newPage();
  const mail = application.backend.accounts.writeMail("sign-in", account.email, application.address);
  await page.goto(`${application.address}#sign-in=${mail?.token}`);
  return page;
}

const command = (page: Page, type: string, fields: object = {}) =>
  page.evaluate(
    (cmd) => {
      (Reflect.get(window, "coreWorker") as Worker).postMessage({ type: "input", input: { kind: "command", cmd } });
    },
    { type, ...fields },
  );

const crewOf = (page: Page) => page.evaluate(() => Reflect.get(window, "crewView") as CrewView | undefined);

/** How many other devices the chart draws. */
const drawnPeers = (page: Page) =>
  page.evaluate(() => {
    const { map } = Reflect.get(window, "__quillomarn") as {
      map: { getLayer(id: string): unknown; queryRenderedFeatures(o: object): unknown[] };
    };
    return map.getLayer("peer-dot") ? map.queryRenderedFeatures({ layers: ["peer-dot"] }).length : 0;
  });

beforeAll(async () => {
  application = await LocalApplication.start({ folder: madeFolder() });
  browser = await playwright.launch({ executablePath: chromium(), args: ["--no-sandbox"] });
  pages = [await open(application.account, PLACES[0]), await open(application.second, PLACES[1])];
}, 4 * SLOW_MS);

afterAll(async () => {
  await browser?.close();
  await application?.close();
});

test(
  "they meet by a code, and each chart shows the other's device",
  async () => {
    const [ada, ben] = pages;
    const poll = <T>(read: () => Promise<T>) => expect.poll(read, { timeout: SLOW_MS });
    for (const page of pages)
      await poll(async () => (await crewOf(page))?.session?.accessToken).toEqual(expect.any(String));
    await command(ada, "crew.start", { vesselId: null, name: "" });
    await command(ada, "crew.invite");
    await poll(async () => (await crewOf(ada))?.pairing.code).toEqual(expect.any(String));
    await command(ben, "crew.join", { code: (await crewOf(ada))?.pairing.code });
    for (const page of pages) {
      await poll(async () => (await crewOf(page))?.members.map(({ path, live }) => [path, live])).toEqual([
        ["relay", true],
      ]);
      await poll(async () => {
        // The browser tells a place only when it changes.
        for (const [i, { latitude, ...place }] of PLACES.entries()) {
          await pages[i]?.context().setGeolocation({ ...place, latitude: latitude + Math.random() / 1e5 });
        }
        return drawnPeers(page);
      }).toBeGreaterThan(0);
    }
  },
  4 * SLOW_MS,
);
