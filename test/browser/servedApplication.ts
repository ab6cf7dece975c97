// The whole application for a test file, and a browser to open it in.
import type { Browser, BrowserContext, BrowserContextOptions, Disposable, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll } from "vitest";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { readyBrowser } from "../../scripts/readyBrowser.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { keepInPassing } from "../made/passingFile.ts";
import { SLOW_MS, UNHURRIED } from "./builtPage.ts";

/** A page on a phone held upright, for the fingers of a test. */
export async function phonePage(browser: Browser, options: BrowserContextOptions = {}): Promise<Page> {
  const context = await browser.newContext({
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
    ...options,
  });
  context.setDefaultTimeout(3 * SLOW_MS);
  return context.newPage();
}

/**
 * Without a graphics card each of a chart's pixels takes processor time: who looks at single ones asks for them all. To keep
 * the page for days without a network takes a fifth of what opening it does: only who leaves the network does so.
 */
const SPARING: BrowserContextOptions = { deviceScaleFactor: 0.25, serviceWorkers: "block" };

/** A device on which the page stays for when there is no network. */
export const KEEPS_PAGE: BrowserContextOptions = { serviceWorkers: "allow" };

/** For tests of the whole application. `args`: more of the browser's. */
export const testedBrowser = (args: readonly string[] = []): Promise<Browser> =>
  readyBrowser([UNHURRIED, ...args], SPARING);

/**
 * For tests that look at no chart: without a graphics card drawing it takes most of the machine. Pages that are opened once
 * the answer is disposed of have one.
 */
export const drawNoChart = (context: BrowserContext): Promise<Disposable> =>
  context.addInitScript(() => {
    const open = HTMLCanvasElement.prototype.getContext;
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string, ...rest: unknown[]) {
      return kind.startsWith("webgl") ? null : Reflect.apply(open, this, [kind, ...rest]);
    } as typeof open;
  });

/**
 * For tests that look at what lies on a chart, and not at how it is engraved: that takes a sixth of a page's processor time.
 * Before the page opens.
 */
export const drawPlainly = (context: BrowserContext): Promise<Disposable> =>
  context.addInitScript(() => {
    const key = "quillomarn:v1";
    if (location.protocol !== "about:" && !localStorage.getItem(key))
      localStorage.setItem(key, JSON.stringify({ chartLook: "standard" }));
  });

export interface Served {
  readonly application: LocalApplication;
  readonly browser: Browser;
}

export interface ServedOptions {
  /** Of the browser's, besides the usual ones. */
  readonly args?: readonly string[];
  /**
   * Off where no test looks at depths, land or charted marks: to fetch, reckon and paint them takes half the processor time
   * of a page with a chart. Boats, posts, marks and plans are drawn on an empty one as well. A page that is to keep itself
   * for when there is no network does so after its first chart alone.
   */
  readonly isCharted?: boolean;
}

/** Whether the data service has anything charted, for pages that open from now on. */
export function setCharted({ data }: LocalApplication, isCharted: boolean): void {
  Object.assign(data.service, { fault: isCharted ? undefined : "missing", faulty: /^blocks\// });
}

/** Both are there once the tests run. */
export function servedApplication({ args = [], isCharted = true }: ServedOptions = {}): Served {
  let served: Served | undefined;
  let browser: Browser | undefined;
  beforeAll(async () => {
    const application = await LocalApplication.start({ folder: madeFolder() });
    setCharted(application, isCharted);
    keepInPassing(application.backend);
    browser = await testedBrowser(args);
    served = { application, browser };
  }, 4 * SLOW_MS);
  afterAll(async () => {
    await browser?.close();
    await served?.application.close();
  });
  const started = () => {
    if (!served) throw new Error("The application has not started");
    return served;
  };
  return {
    get application() {
      return started().application;
    },
    get browser() {
      return started().browser;
    },
  };
}

/** For tests that go on with the same pages: what fails leaves the next one pages that were opened anew, on a chart. */
export function openAnewAfterFailure(served: Served, pages: () => Iterable<Page>): void {
  afterEach(async ({ task }) => {
    if (task.result?.state !== "fail") return;
    setCharted(served.application, true);
    for (const page of pages()) {
      if (page.isClosed()) continue;
      await page.unrouteAll();
      await page.context().setOffline(false);
      // Where and how near the test had looked at the chart is not where the next one begins.
      const anew = await page.addInitScript(() => localStorage.removeItem("quillomarn:view"));
      await page.reload();
      await anew.dispose();
    }
  }, 4 * SLOW_MS);
}
