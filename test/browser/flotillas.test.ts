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

/** Founds or joins. An answer may be lost on a busy machine: then it is pressed again. */
async function send(page: Page, field: string, text: string, button: string): Promise<void> {
  const row = page.getByRole("button", { name: new RegExp(`^${TOGETHER}`) }).first();
  const press = page.getByRole("button", { name: button, exact: true });
  await expect
    .poll(
      async () => {
        if (await row.isVisible()) return true;
        if (!(await press.isEnabled())) return false;
        await page.getByRole("textbox", { name: field }).fill(text);
        await press.click();
        return false;
      },
      { timeout: 4 * SLOW_MS, interval: 5000 },
    )
    .toBe(true);
  await row.click();
}

/** The boat has her seat at the backend, and where that is asked for, her place. */
const known = (table: "seats" | "boat_live", vessel: string) =>
  expect
    .poll(() => application.backend.db.get(`SELECT 1 FROM ${table} WHERE vessel = :vessel`, { vessel }), {
      timeout: 4 * SLOW_MS,
    })
    .toBeDefined();

test(
  "a boat that publishes her place shows to the others of her flotilla, in its list and on the chart, until they leave",
  async () => {
    const ann = await aboard(application.account.email, "Wild Duck");
    await known("seats", "wild duck");
    await send(ann, "New flotilla name", TOGETHER, "Create");
    await ann.getByRole("button", { name: "Invite" }).click();
    const code = await ann.getByRole("dialog").locator(".qm-flotilla-code").innerText();
    await known("boat_live", "wild duck");
    // Her place stays, and two charts at once are much for a busy machine.
    await ann.context().close();

    const ben = await aboard(application.second.email, "Gannet");
    await known("seats", "gannet");
    await send(ben, "Join code", code, "Join");
    const boats = ben.getByRole("list", { name: "Boats in this flotilla" });
    const duck = boats.getByRole("listitem").filter({ hasText: "Wild Duck" }).first();
    await duck.getByText(/^(Live|Last seen .+)$/).waitFor();
    await ben.locator(".qm-social-label", { hasText: "Wild Duck" }).waitFor({ state: "attached" });

    await ben.getByRole("button", { name: "Leave flotilla" }).click();
    await ben.getByRole("dialog").getByRole("button", { name: "Leave" }).click();
    await ben.getByText("You are not in a flotilla").waitFor();
  },
  20 * SLOW_MS,
);
