// A browser for tests and pictures of the whole application, whose user has read the safety notice.
import { type Browser, chromium as playwright } from "playwright-core";
import { windowlessChromium } from "./chromium.ts";

/** `args`: more of the browser's. */
export async function readyBrowser(args: readonly string[] = []): Promise<Browser> {
  const browser = await playwright.launch({ executablePath: windowlessChromium(), args: ["--no-sandbox", ...args] });
  const open = browser.newContext.bind(browser);
  browser.newContext = async (options) => {
    const context = await open(options);
    // It would lie over the whole page.
    await context.addInitScript(() => {
      if (location.protocol !== "about:") localStorage.setItem("quillomarn:safety-read", "yes");
    });
    return context;
  };
  return browser;
}
