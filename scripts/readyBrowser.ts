// A browser for tests and pictures of the whole application, whose user has read the safety notice.
import { type Browser, type BrowserContextOptions, chromium as playwright } from "playwright-core";
import { windowlessChromium } from "./chromium.ts";

/** `args`: more of the browser's. `usual`: what its contexts have unless they say otherwise. */
export async function readyBrowser(args: readonly string[] = [], usual: BrowserContextOptions = {}): Promise<Browser> {
  const browser = await playwright.launch({ executablePath: windowlessChromium(), args: ["--no-sandbox", ...args] });
  const open = browser.newContext.bind(browser);
  browser.newContext = async (options) => {
    const context = await open({ ...usual, ...options });
    // It would lie over the whole page.
    await context.addInitScript(() => {
      if (location.protocol !== "about:") localStorage.setItem("quillomarn:safety-read", "yes");
    });
    return context;
  };
  return browser;
}
