// A desktop window in a real Chromium, on a display that nobody sees, with a page of the test's own.
import { readFileSync } from "node:fs";
import { AppWindow } from "../../desktop/shell/browser/appWindow.ts";
import { type RunningBrowser, startBrowser } from "../../desktop/shell/browser/browserProcess.ts";
import { Loopback } from "../../desktop/shell/browser/loopback.ts";
import type { AnswerOrigin } from "../../desktop/shell/desktopShell.ts";
import { windowHints } from "../../desktop/shell/system/windowHints.ts";
import { chromium } from "../../scripts/chromium.ts";
import { builtScript } from "../made/builtScript.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { madeScreen } from "./madeScreen.ts";

/**
 * Starts a made screen, then an `AppWindow` whose browser runs on it, and hands a test the window,
 * its browser and one way to end them together. The page comes from the test itself, through
 * `answer`. The screen has to come first: it sets `DISPLAY` in this process, and a browser started
 * later finds its display there.
 */
export interface ShownWindow {
  readonly window: AppWindow;
  /** The one that runs now. */
  readonly browser: () => RunningBrowser;
  close(): Promise<void>;
}

/** The boat's server is found under the name `server.boat`. */
export async function showWindow(answer: AnswerOrigin): Promise<ShownWindow> {
  const screen = await madeScreen();
  const loopback = new Loopback();
  const profile = madeFolder();
  let browser: RunningBrowser | undefined;
  const window = await AppWindow.open(
    {
      title: "Quillomarn",
      background: "#081019",
      minWidth: 480,
      minHeight: 360,
      // Half of a screen 1400 wide gives 700; without a display the width is 0.
      place: ([display]) => ({ x: 50, y: 60, width: (display?.width ?? 0) / 2, height: 500 }),
    },
    {
      startBrowser: async (url) => {
        const switches = ["--no-sandbox", "--host-resolver-rules=MAP server.boat 127.0.0.1"];
        // Kept anew at each start, so that `browser()` answers with the latest one.
        browser = await startBrowser({ program: chromium(), switches, profile, url });
        return browser;
      },
      hints: (pid) => windowHints(Promise.resolve(undefined), pid),
      origin: { host: "localhost", answer },
      permissions: ["notifications"],
      bridgeScript: readFileSync(await builtScript("bridge"), "utf8"),
      loopback,
    },
  );
  return {
    window,
    browser: () => {
      if (!browser) throw new Error("There is no browser");
      return browser;
    },
    close: async () => {
      // The screen goes last, since the browser needs it until the window has closed.
      await window.close();
      loopback.close();
      await screen.close();
    },
  };
}
