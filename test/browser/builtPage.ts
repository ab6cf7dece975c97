// A built page of tests, its folder served, and a browser to open it in.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  type Locator,
  type Page,
  chromium as playwright,
} from "playwright-core";
import { afterAll, beforeAll, beforeEach, vi } from "vitest";
import { windowlessChromium } from "../../scripts/chromium.ts";
import { buildPage } from "./buildPages.ts";
import { ServedFolder } from "./servedFolder.ts";

/** For whatever a busy machine may keep waiting. */
export const SLOW_MS = 60_000;
vi.setConfig({ testTimeout: 2 * SLOW_MS, hookTimeout: 2 * SLOW_MS });

/**
 * These pages live for a minute: their scripts would take longer to be compiled for speed than they then save, and threads of
 * their own for that and for the garbage cost more than they free, where every core is busy.
 */
export const UNHURRIED = "--js-flags=--no-turbofan --single-threaded";

export class BuiltPage {
  readonly folder = mkdtempSync(join(tmpdir(), "quillomarn-page-"));
  readonly served = new ServedFolder(this.folder);
  private browser: Browser | undefined;
  private readonly args: readonly string[];

  /** `args`: more of the browser's. */
  constructor(args: readonly string[] = []) {
    this.args = args;
  }

  /** `page`: the folder beside this file whose `main.ts` is the page's script. `browser`: the program. */
  async start(page: string, browser = windowlessChromium()): Promise<void> {
    await buildPage(page, this.folder);
    await this.served.start();
    this.browser = await playwright.launch({ executablePath: browser, args: ["--no-sandbox", ...this.args] });
  }

  async stop(): Promise<void> {
    await this.browser?.close();
    await this.served.stop();
    rmSync(this.folder, { recursive: true });
  }

  /** A visitor with empty storage. */
  async visitor(options: BrowserContextOptions = {}): Promise<BrowserContext> {
    if (this.browser === undefined) throw new Error("not started");
    const context = await this.browser.newContext(options);
    context.setDefaultTimeout(SLOW_MS);
    return context;
  }
}

/** A built page for the tests of one file. Each test has a visitor of its own, who may open it in several tabs. */
export class VisitedPage extends BuiltPage {
  private current: BrowserContext | undefined;

  constructor(page: string, options: BrowserContextOptions = {}, browser?: string) {
    super([UNHURRIED]);
    beforeAll(() => this.start(page, browser));
    afterAll(() => this.stop());
    beforeEach(async () => {
      const context = await this.visitor(options);
      this.current = context;
      return () => context.close();
    });
  }

  /** The running test's visitor. */
  get context(): BrowserContext {
    if (!this.current) throw new Error("no test runs");
    return this.current;
  }
}

/**
 * A built page that keeps nothing on the device, for the tests of one file. They open it anew in one tab: a tab of its own
 * for each would start a process, which takes longer than most of them run.
 */
export class ReopenedPage extends BuiltPage {
  private tab: Page | undefined;

  constructor(page: string, options: BrowserContextOptions = {}) {
    super([UNHURRIED]);
    beforeAll(async () => {
      await this.start(page);
      this.tab = await (await this.visitor(options)).newPage();
    });
    afterAll(() => this.stop());
  }

  async open(width: number, height: number): Promise<Page> {
    if (!this.tab) throw new Error("no test runs");
    await this.tab.setViewportSize({ width, height });
    await this.tab.goto(this.served.address);
    return this.tab;
  }
}

/** Whether it is in sight from its upper edge to its lower one, with nothing over it. */
export function isWhole(place: Locator): Promise<boolean> {
  return place.evaluate((element) => {
    const { left, right, top, bottom } = element.getBoundingClientRect();
    return [top + 8, bottom - 8].every((y) => document.elementFromPoint((left + right) / 2, y) === element);
  });
}
