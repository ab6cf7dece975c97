// Two boats in two browsers: one founds a flotilla, the other joins by its code, and each sees the other live.
import { type Browser, type Page, chromium as playwright } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { chromium } from "../../scripts/chromium.ts";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

const TOGETHER = "Summer cruise";
const PLACE = { latitude: 46.8301, longitude: -29.9927, accuracy: 5 };

let application: LocalApplication;
let browser: Browser;

beforeAll(async () => {
  application = await LocalApplication.start({ folder: madeFolder() });
  browser = await playwright.launch({ executablePath: chromium(), args: ["--no-sandbox"] });
}, 4 * SLOW_MS);

afterAll(async () => {
  await browser?.close();
  await application?.close();
});

/** Signed in, and aboard a boat of that name. */
async function aboard(email: string, name: string): Promise<Page> {
  const context = await browser.newContext({
    ...{ viewport: { width: 844, height: 390 }, permissions: ["geolocation"], geolocation: PLACE },
  });
  context.setDefaultTimeout(2 * SLOW_MS);
  await context.addInitScript(() => {
    window.Worker = class extends Worker {
      constructor(url: string | URL, options?: WorkerOptions) {
        super(url, options);
        if (options?.name !== "core") return;
        Reflect.set(window, "coreWorker", this);
        this.addEventListener("message", ({ data }) => {
          if (data.out?.state?.crew?.session) Reflect.set(window, "isSignedIn", true);
        });
      }
    };
  });
  const page = await context.newPage();
  const mail = application.backend.accounts.writeMail("sign-in", email, application.address);
  await page.goto(`${application.address}#sign-in=${mail?.token}`);
  await page.waitForFunction(() => Reflect.get(window, "isSignedIn") === true);
  await page.evaluate(
    (cmd) => {
      (Reflect.get(window, "coreWorker") as Worker).postMessage({ type: "input", input: { kind: "command", cmd } });
    },
    { type: "crew.start", vesselId: name.toLowerCase(), name },
  );
  await page.getByRole("button", { name: "Menu" }).click();
  await page.getByRole("button", { name: /^Flotillas/ }).click();
  return page;
}

/** Until the backend knows that the boat has its seat. */
async function send(page: Page, field: string, text: string, button: string): Promise<void> {
  const row = page.getByRole("button", { name: new RegExp(`^${TOGETHER}`) });
  await expect
    .poll(
      async () => {
        if (await row.isVisible()) return true;
        await page.getByRole("textbox", { name: field }).fill(text);
        await page.getByRole("button", { name: button, exact: true }).click();
        return false;
      },
      { timeout: 3 * SLOW_MS, interval: 2000 },
    )
    .toBe(true);
  await row.click();
}

test(
  "a boat that publishes her place is live for the others of her flotilla, in its list and on the chart, until she leaves",
  async () => {
    const ann = await aboard(application.account.email, "Wild Duck");
    await send(ann, "New flotilla name", TOGETHER, "Create");
    await ann.getByRole("button", { name: "Invite" }).click();
    const code = await ann.getByRole("dialog").locator(".qm-flotilla-code").innerText();
    await ann.getByRole("button", { name: "Done" }).click();

    const ben = await aboard(application.second.email, "Gannet");
    await send(ben, "Join code", code, "Join");
    const boats = ben.getByRole("list", { name: "Boats in this flotilla" });
    const duck = boats.getByRole("listitem").filter({ hasText: "Wild Duck" }).first();
    await duck.getByText("Live").waitFor();
    await ben.locator(".qm-social-label", { hasText: "Wild Duck" }).waitFor({ state: "attached" });

    await ben.getByRole("button", { name: "Leave flotilla" }).click();
    await ben.getByRole("dialog").getByRole("button", { name: "Leave" }).click();
    await ben.getByText("You are not in a flotilla").waitFor();
  },
  12 * SLOW_MS,
);
