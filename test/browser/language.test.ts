// Somebody whose device speaks German reads German, without a network too, and changes to French while the page stays.
import type { Disposable, Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { OBJECTS } from "../../standin/data/area.ts";
import { SLOW_MS } from "./builtPage.ts";
import { drawNoChart, KEEPS_PAGE, servedApplication } from "./servedApplication.ts";

/**
 * Runs the built application in browsers set to German and follows its language from the first
 * request to a finished switch to French. The first test uses a context of its own and never lets
 * the page's script arrive. The others share one signed-in page and depend on their order: it
 * starts without a chart, gets one at the offline reload, and is resized and switched to French
 * after that. Requests are watched where it matters which files were fetched.
 */
const served = servedApplication();

test(
  "a language's first words are fetched beside the page's script, without those that nobody reads before signing in",
  async () => {
    const { application, browser } = served;
    const context = await browser.newContext({ locale: "de-DE" });
    context.setDefaultTimeout(2 * SLOW_MS);
    const page = await context.newPage();
    const asked: string[] = [];
    page.on("request", (request) => asked.push(request.url()));
    // The page's script never comes: it would ask for them too, but later.
    await page.route(/\/index-[^/]*\.js$/, () => {});
    // The wait for the response is started together with the navigation; begun afterwards, it
    // could miss a file that had already come.
    const [words] = await Promise.all([
      page.waitForResponse(/\/i18n-de-first-/),
      page.goto(application.address, { waitUntil: "commit" }),
    ]);
    const text = await words.text();
    // Over a slow network one waits for each word: those that nobody reads before signing in come later.
    expect(text).toContain("account.login.email");
    // Guards the split of the words: one import in the wrong place would pull the social texts
    // into the file that a first visit waits for.
    expect(text).not.toContain("social.");
    // Other files that the words import must be requested too. A line ending in from"./abc.js"
    // yields abc.js, which then has to occur in one of the addresses asked for.
    for (const [, file = ""] of text.matchAll(/from"\.\/([^"]+)"/g))
      await expect.poll(() => asked).toContainEqual(expect.stringContaining(file));
    await context.close();
  },
  2 * SLOW_MS,
);

/** The tests go on with it one after the other: until the page is loaded anew it has no chart. */
let page: Page;
/**
 * Kept so that the offline test can take the replacement away again before its reload.
 */
let noChart: Disposable;
const button = (name: string | RegExp) => page.getByRole("button", { name }).first();
const language = () => page.locator("select");
const spoken = () => page.locator("html").getAttribute("lang");

beforeAll(async () => {
  const { application, browser } = served;
  const context = await browser.newContext({ locale: "de-DE", ...KEEPS_PAGE });
  context.setDefaultTimeout(2 * SLOW_MS);
  noChart = await drawNoChart(context);
  page = await context.newPage();
  await page.goto(application.signedInAddress);
  await button("Menü").click();
  await button(/^Einheiten/).click();
}, 4 * SLOW_MS);

test("a language whose file is gone from the server is not taken, and the page says so in the one it has", async () => {
  await page.context().route(/\/i18n-tr-/, (route) => route.fulfill({ status: 404 }));
  await language().selectOption("tr");
  await page.getByRole("status").filter({ hasText: "Türkçe ließ sich nicht laden" }).waitFor();
  // The choice falls back to the empty value, the one that a later test picks to return to the
  // device's language.
  expect(await language().inputValue()).toBe("");
  expect(await spoken()).toBe("de");
});

test("a line that has stood since the page opened reads in the language that is chosen now", async () => {
  const line = (words: string) => page.locator(".qm-sline", { hasText: words }).waitFor();
  // Nothing tells it anew.
  await line("kann die Karte nicht zeichnen");
  await language().selectOption("fr");
  await line("ne peut pas dessiner la carte");
  await language().selectOption("");
  await line("kann die Karte nicht zeichnen");
});

test(
  "the page speaks the device's language offline too, and loads no other",
  async () => {
    // A set, since the same language may come in several files. An address with /i18n-de-first-
    // adds "de".
    const asked = new Set<string | undefined>();
    page.on("request", (request) => {
      const words = /\/i18n-(\w\w)-/.exec(request.url());
      if (words) asked.add(words[1]);
    });
    // Without a ready service worker nothing could answer the reload once the network is off.
    await page.evaluate(() => navigator.serviceWorker.ready);
    await noChart.dispose();
    // Offline holds for the whole context and would spoil the tests that follow, so it is taken
    // back at the end.
    await page.context().setOffline(true);
    await page.reload();
    await button("Menü").waitFor();
    expect(await spoken()).toBe("de");
    expect([...asked]).toEqual(["de"]);
    await page.context().setOffline(false);
  },
  4 * SLOW_MS,
);

test(
  "with the largest words pages stay within their panel on a phone held sideways, in German too",
  async () => {
    await page.setViewportSize({ width: 740, height: 360 });
    const menu = page.locator(".qm-task-title", { hasText: /^Menü$/ });
    const wide: string[] = [];
    for (const name of ["Instrumente", "Boot", "Einheiten, Sprache", "Benachrichti"]) {
      // The event is sent straight to the button, without the checks for visibility and free sight
      // that a real click makes: with words at 1.6 times their size on a low screen those could
      // fail for other reasons.
      await page.getByRole("button", { name: "Menü", exact: true }).dispatchEvent("click");
      await menu.waitFor();
      await page.evaluate(() => document.documentElement.style.setProperty("--qm-size", "1.6"));
      await page.locator(".qm-menu-row", { hasText: name }).last().dispatchEvent("click");
      // The old title has to be gone first, or the measurement below could still be that of the
      // menu itself.
      await menu.waitFor({ state: "detached" });
      const over = await page.locator(".qm-task-body").evaluate((body) => body.scrollWidth - body.clientWidth);
      // One pixel is tolerated, as these widths are whole numbers and may be rounded apart.
      if (over > 1) wide.push(`${name}: ${over} px`);
    }
    expect(wide).toEqual([]);

    await page.locator(".qm-sheet-close").first().dispatchEvent("click");
    await page.locator(".qm-bar-anchor").dispatchEvent("click");
    await page.getByRole("menuitem").first().dispatchEvent("click");
    const drop = page.locator(".qm-console-main");
    await drop.waitFor();
    await expect.poll(() => drop.evaluate((button) => button.getBoundingClientRect().bottom)).toBeLessThan(360);

    // With words of the usual size what to do now is read whole, over a hint about the boat's GPS too.
    await page.evaluate(() => document.documentElement.style.removeProperty("--qm-size"));
    await page.getByText("Menü › Boot").waitFor();
    const lead = page.locator(".qm-anchor-task > p").first();
    const hiddenPx = () =>
      lead.evaluate((words) => {
        const body = words.closest(".qm-task-body") as Element;
        // Below zero means that the last line of the words ends above the lower edge of the panel:
        // -12 leaves 12 px to spare.
        return words.getBoundingClientRect().bottom - body.getBoundingClientRect().bottom;
      });
    await expect.poll(hiddenPx).toBeLessThan(0);
  },
  6 * SLOW_MS,
);

test(
  "a chosen language is spoken at once, on the chart too, and what was half written stays",
  async () => {
    await page.setViewportSize({ width: 360, height: 640 });
    await button("Schließen").click();
    await page.locator(".qm-report-button").click();
    // Half a report is left in a closed form, and the last lines look for it again after the
    // change of language.
    await page.locator("textarea").fill("Halb geschrieben");
    await button("Schließen").click();
    await button("Menü").click();
    await button(/^Einheiten/).click();
    await language().selectOption("fr");
    await page.getByRole("heading", { name: /^Unités/ }).waitFor();
    expect(await spoken()).toBe("fr");
    // The map's own words, which no view draws.
    expect(await page.locator(".maplibregl-canvas").getAttribute("aria-label")).toBe("Carte");
    // Names of places are worded by a worker.
    await page.evaluate(
      ([lon, lat]) => {
        const { map } = Reflect.get(window, "__quillomarn");
        // The map is told of a drag before it jumps, as if the user had moved the chart by hand.
        map.fire("dragstart");
        map.jumpTo({ center: [lon, lat], zoom: 12 });
      },
      [OBJECTS.narrows.lon, OBJECTS.narrows.lat] as const,
    );
    // Place names come as features whose image name carries the wording, so the French form is
    // searched there and not in the page's text.
    await page.waitForFunction(() =>
      Reflect.get(window, "__quillomarn")
        .map.querySourceFeatures("place-lettering", { sourceLayer: "names" })
        .some(({ properties }: { properties: { img: string } }) => properties.img.includes("DETROIT")),
    );
    await button("Fermer").click();
    await page.locator(".qm-report-button").click();
    expect(await page.locator("textarea").inputValue()).toBe("Halb geschrieben");
  },
  6 * SLOW_MS,
);
