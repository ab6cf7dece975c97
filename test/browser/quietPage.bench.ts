// What the open Social page asks the backend while it is looked at and left alone: at most eight times a minute.
import { setTimeout as sleep } from "node:timers/promises";
import { bench } from "vitest";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { readyBrowser } from "../../scripts/readyBrowser.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { signedInPage } from "./accountPage.ts";

const MINUTE_MS = 60_000;
const MINUTES = 2;
const MOST = 8 * MINUTES;

const application = await LocalApplication.start({ folder: madeFolder() });
const browser = await readyBrowser();
const page = await signedInPage(browser, application, application.account.email);
const asked: string[] = [];
page.context().on("request", (request) => {
  const { pathname } = new URL(request.url());
  if (pathname.startsWith("/rest/")) asked.push(pathname.split("/").at(-1) ?? "");
});
// What it reads once, at its start.
await sleep(MINUTE_MS);
await page.getByRole("button", { name: /^Social/ }).click();
await sleep(MINUTE_MS / 4);

bench(
  "the Social page, left alone",
  async () => {
    asked.length = 0;
    await sleep(MINUTES * MINUTE_MS);
    console.log(`${asked.length} questions in ${MINUTES} minutes: ${asked.sort().join(", ")}`);
    if (asked.length > MOST) throw new Error(`${asked.length} questions, not ${MOST}`);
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
